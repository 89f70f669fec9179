/*
 * Checks the frame codec in both directions: bytes leave as tagged base64 objects and come back as
 * plain Uint8Arrays, and a parsed value passes as a frame only with the members that its type
 * needs. The `tag` helper spells out the wire form by hand, so renaming a key in the codec fails
 * here instead of silently changing what peers read.
 */
import { isErrorCode } from '@orvik/shared/protocol/envelope';
import { describe, expect, it } from 'vitest';
import {
  decodeWireValue,
  deserializeEnvelope,
  encodeWireValue,
  serializeEnvelope,
  validateEnvelopeShape,
} from './codec.ts';

const tag = (base64: string, more = {}) => ({ __orvikRpcType: 'u8', base64, ...more });

describe('bytes in frames', () => {
  // A view must send only its own stretch of the buffer: subarray(1, 4) of 1 to 5 is 2, 3, 4, and
  // the DataView from offset 2 leaves just the 7.
  it.each([
    ['a part of a buffer', new Uint8Array([1, 2, 3, 4, 5]).subarray(1, 4), 'AgME'],
    ['nothing', new Uint8Array(), ''],
    ['a whole buffer', new Uint8Array([255]).buffer, '/w=='],
    ['another view', new DataView(new Uint8Array([9, 8, 7]).buffer, 2), 'Bw=='],
  ])('travel tagged: %s', (_name, bytes, base64) => {
    expect(encodeWireValue({ deep: [{ bytes }] })).toEqual({ deep: [{ bytes: tag(base64) }] });
  });

  it('come back as plain bytes at any depth, beside values that stay as they are', () => {
    const bytes = Uint8Array.from({ length: 100_000 }, (_, index) => index % 256);
    const args = [{ a: [bytes, null, 'x'], b: { c: 1.5 } }, Buffer.from([1, 2])];
    const frame = deserializeEnvelope(serializeEnvelope({ id: '1', type: 'request', channel: 'a:b', args }));
    expect(frame).toEqual({
      id: '1',
      type: 'request',
      channel: 'a:b',
      args: [{ a: [bytes, null, 'x'], b: { c: 1.5 } }, new Uint8Array([1, 2])],
    });
  });

  it('are told by their tag alone', () => {
    expect(decodeWireValue(tag('AQ==', { more: 1 }))).toEqual(new Uint8Array([1]));
    // An unknown type falls through to the member walk and comes back unchanged.
    const other = { __orvikRpcType: 'u16', base64: 'AQ==' };
    expect(decodeWireValue(other)).toEqual(other);
  });

  it('leave the caller’s values alone, and class instances travel as their members', () => {
    const value = { list: [new Uint8Array([1])], when: new Date(0) };
    // A Date has no members of its own, so it becomes {}. Handed straight to JSON.stringify it
    // would write itself as a date string.
    expect(JSON.stringify(encodeWireValue(value))).toBe('{"list":[{"__orvikRpcType":"u8","base64":"AQ=="}],"when":{}}');
    expect(value.list[0]).toBeInstanceOf(Uint8Array);
  });
});

describe('shape of frames', () => {
  it.each([
    [true, { id: 'a', type: 'request', channel: '' }],
    [false, { id: 'a', type: 'request' }],
    [false, { id: '', type: 'request', channel: 'a:b' }],
    [false, { id: 'a', type: 'handshake_ack' }],
    [false, { id: 'a', type: 'handshake_ack', clientId: '' }],
    [true, { id: 'a', type: 'response' }],
    [true, { id: 'a', type: 'response', error: { code: 7, message: 'm' } }],
    [false, { id: 'a', type: 'response', error: { code: null, message: 'm' } }],
    [false, { id: 'a', type: 'error' }],
    [false, { id: 'a', type: 'other' }],
    [true, { id: 'a', type: 'sequence_ack', lastSeq: 'not checked' }],
    [false, []],
    [false, 3],
    [false, null],
  ])('%s for %j', (valid, frame) => {
    expect(validateEnvelopeShape(frame)).toBe(valid);
  });

  it('refuses a tagged value in place of the id', () => {
    // Decoding runs before the shape check, so by then the id is a Uint8Array and no longer a
    // string.
    const text = JSON.stringify({ id: tag('AQ=='), type: 'response' });
    expect(() => deserializeEnvelope(text)).toThrow('Invalid envelope shape');
  });
});

it('knows only exact error codes', () => {
  const values = ['HANDLER_ERROR', 'handler_error', 'RATE_LIMIT', 7, undefined];
  expect(values.map(isErrorCode)).toEqual([true, false, false, false, false]);
});
