import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setImmediate, setTimeout as wait } from 'node:timers/promises';

export interface Task {
  name: string;
  run: () => unknown;
  /** Runs in one measurement, for what takes microseconds. Once unless given. */
  times?: number;
  /** Runs after a measurement and outside it, to end what the task has begun. */
  settle?: () => unknown;
}

interface Measurement {
  /** Of one run, in milliseconds. */
  duration: number;
  /** The longest time for which nothing else in the process could run, in milliseconds. */
  blocked: number;
}

/**
 * Prints how long tasks take as multiples of a floor: the plainest program that does the like on this machine. They take
 * turns, so that whatever else the machine does slows all of them.
 */
export async function compare(floor: Task, tasks: Task[], rounds = 7): Promise<void> {
  const runs = [floor, ...tasks].map((task) => ({ task, measurements: [] as Measurement[] }));
  for (const { task } of runs) await measure(task);
  for (let round = 0; round < rounds; round++) {
    for (const { task, measurements } of runs) measurements.push(await measure(task));
  }
  let unit = Number.NaN;
  for (const { task, measurements } of runs) {
    const duration = median(measurements.map((one) => one.duration));
    const blocked = median(measurements.map((one) => one.blocked));
    const isFloor = task === floor;
    if (isFloor) unit = duration;
    const ratio = isFloor ? 'floor' : `× ${(duration / unit).toPrecision(3)}`;
    const columns = [ratio.padStart(9), format(duration)];
    // Of many runs in a row the longest block says nothing.
    if (!task.times) columns.push(`blocks ${format(blocked)}`);
    console.log(`${isFloor ? '\n' : '  '}${task.name}`.padEnd(isFloor ? 67 : 66), columns.join('  '));
  }
}

async function measure({ run, times = 1, settle }: Task): Promise<Measurement> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await wait(5);
  const start = performance.now();
  for (let count = 0; count < times; count++) await run();
  const duration = (performance.now() - start) / times;
  // The monitor learns of a block when the loop turns again; a timer set before that would end too early.
  await setImmediate();
  await wait(5);
  delay.disable();
  await settle?.();
  return { duration, blocked: delay.max / 1e6 };
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}

function format(milliseconds: number): string {
  return `${milliseconds.toFixed(milliseconds < 1 ? 3 : 1)} ms`.padStart(10);
}
