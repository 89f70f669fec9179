import { randomUUID } from 'node:crypto';
import { EVENT_BUFFER_MAX_SIZE, EVENT_BUFFER_TTL_MS } from '@orvik/shared/protocol/envelope';

interface BufferedEvent {
  id: string;
  seq: number;
  /** The members that all receivers of a push share, as JSON text without its braces. */
  body: string;
  timestamp: number;
}

/** The numbered events of one client, kept for a while so that a client that comes back misses none. */
export class EventBuffer {
  #events: BufferedEvent[] = [];
  #lastSentSeq = 0;
  #lastAckedSeq = 0;

  /** Numbers and keeps an event; returns its frame. */
  add(body: string, now: number): string {
    const event = { id: randomUUID(), seq: ++this.#lastSentSeq, body, timestamp: now };
    this.#events.push(event);
    this.#evict(now);
    return frameText(event);
  }

  acknowledge(seq: number): void {
    if (seq <= this.#lastAckedSeq) return;
    this.#lastAckedSeq = seq;
    this.#drop((event) => event.seq <= seq);
  }

  /** The frames after `lastSeq` in order; null when some of them are gone. */
  replayAfter(lastSeq: number, now: number): string[] | null {
    this.#evict(now);
    if (lastSeq >= this.#lastSentSeq) return [];
    const first = this.#events[0];
    if (!first || lastSeq < first.seq - 1) return null;
    return this.#events.filter((event) => event.seq > lastSeq).map(frameText);
  }

  #evict(now: number): void {
    const firstKept = this.#events.length - EVENT_BUFFER_MAX_SIZE;
    this.#drop((event, index) => index < firstKept || now - event.timestamp > EVENT_BUFFER_TTL_MS);
  }

  /** Removes the run of events at the front that the test holds for. */
  #drop(test: (event: BufferedEvent, index: number) => boolean): void {
    const kept = this.#events.findIndex((event, index) => !test(event, index));
    this.#events.splice(0, kept === -1 ? this.#events.length : kept);
  }
}

function frameText({ id, seq, body }: BufferedEvent): string {
  return `{"id":"${id}","type":"event",${body},"seq":${seq}}`;
}
