/*
 * Pins the size of the channel table and of the two routing sets, so adding or moving a channel
 * means updating these numbers.
 */
import { expect, it } from 'vitest';
import { RPC_CHANNELS } from './channels.ts';
import { HOST_CHANNELS, isLocalOnly, LOCAL_ONLY_CHANNELS } from './routing.ts';

const areas = Object.entries(RPC_CHANNELS);
const channels = areas.flatMap(([, area]): string[] => Object.values(area));

it('names every channel once and knows which stay on this machine', () => {
  // Equal second and third numbers prove that no two entries share a channel name.
  expect([areas.length, channels.length, new Set(channels).size]).toEqual([60, 431, 431]);
  expect(channels.filter(isLocalOnly)).toHaveLength(155);
  expect(LOCAL_ONLY_CHANNELS.size).toBe(155);
  expect(HOST_CHANNELS.size).toBe(78);
  // Host channels must be a subset of the local-only ones.
  expect([...HOST_CHANNELS].filter((channel) => !isLocalOnly(channel))).toEqual([]);
});

// Areas can be split: `file:readUserAttachment` is listed singly, while `file:read` isn't.
it.each([
  ['window:switchWorkspace', true],
  ['browser-pane:snapshot', true],
  ['agent-communication:send', true],
  ['file:readUserAttachment', true],
  ['sessions:sendMessage', false],
  ['file:read', false],
  ['mail:getMessageExtras', false],
  ['omni:getProviderModels', false],
  ['__transport:reconnected', false],
])('%s stays on this machine: %s', (channel, local) => {
  expect(isLocalOnly(channel)).toBe(local);
});
