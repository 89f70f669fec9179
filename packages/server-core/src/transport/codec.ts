import { isWireError, MESSAGE_TYPES, type RpcEnvelope } from '@orvik/shared/protocol/envelope';
import { isRecord } from '@orvik/shared/utils/records';

const WIRE_TYPE_KEY = '__orvikRpcType';
const WIRE_BASE64_KEY = 'base64';
const UINT8_WIRE_TYPE = 'u8';

/** The text of one frame. Values are JSON types and bytes; anything else loses what JSON can't hold. */
export function serializeEnvelope(envelope: RpcEnvelope): string {
  return JSON.stringify(encodeWireValue(envelope));
}

/** Fails for text that is no JSON or no frame. */
export function deserializeEnvelope(text: string): RpcEnvelope {
  const value = decodeWireValue(JSON.parse(text));
  if (!validateEnvelopeShape(value)) throw new Error('Invalid envelope shape');
  return value;
}

/** Puts a tagged object in place of every byte buffer. What holds none is passed on, not copied. */
export function encodeWireValue(value: unknown): unknown {
  return isObject(value) ? encodeObject(value) : value;
}

/** Puts the bytes back in place of every tagged object. */
export function decodeWireValue(value: unknown): unknown {
  return isObject(value) ? decodeObject(value) : value;
}

export function validateEnvelopeShape(value: unknown): value is RpcEnvelope {
  if (!isRecord(value)) return false;
  const { id, type, channel, clientId, error } = value;
  if (typeof id !== 'string' || id === '' || !MESSAGE_TYPES.some((known) => known === type)) return false;
  switch (type) {
    case 'handshake_ack':
      return typeof clientId === 'string' && clientId !== '';
    case 'request':
    case 'event':
      return typeof channel === 'string';
    case 'response':
      return error === undefined || isWireError(error);
    case 'error':
      return isWireError(error);
    default:
      return true;
  }
}

function encodeObject(value: object): unknown {
  const bytes = asBytes(value);
  if (bytes) return { [WIRE_TYPE_KEY]: UINT8_WIRE_TYPE, [WIRE_BASE64_KEY]: bytesToBase64(bytes) };
  return mapObjects(value, encodeObject);
}

function decodeObject(value: object): unknown {
  return isTaggedBytes(value) ? base64ToBytes(value[WIRE_BASE64_KEY]) : mapObjects(value, decodeObject);
}

/** Replaces the objects right inside another; gives back the same object when none of them changes. */
function mapObjects(value: object, map: (member: object) => unknown): unknown {
  // Without the keys: pairs of all members would take as long as the JSON itself, and hardly any member changes.
  const members: unknown[] = Array.isArray(value) ? value : Object.values(value);
  let changed: unknown[] | undefined;
  for (const [index, member] of members.entries()) {
    if (!isObject(member)) continue;
    const mapped = map(member);
    if (mapped === member) continue;
    changed ??= [...members];
    changed[index] = mapped;
  }
  if (Array.isArray(value)) return changed ?? value;
  // An instance of a class could write itself in a form of its own: what travels is its members.
  const prototype: unknown = Object.getPrototypeOf(value);
  const isPlain = prototype === Object.prototype || prototype === null;
  if (isPlain && !changed) return value;
  const results = changed ?? members;
  return Object.fromEntries(Object.keys(value).map((key, index) => [key, results[index]]));
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}

function isTaggedBytes(value: object): value is { [WIRE_BASE64_KEY]: string } {
  return (
    WIRE_TYPE_KEY in value &&
    value[WIRE_TYPE_KEY] === UINT8_WIRE_TYPE &&
    WIRE_BASE64_KEY in value &&
    typeof value[WIRE_BASE64_KEY] === 'string'
  );
}

function asBytes(value: object): Uint8Array | null {
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null;
}

// Pages have no Buffer; hosts need its speed.
function bytesToBase64(bytes: Uint8Array): string {
  if (typeof Buffer !== 'undefined') {
    return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  }
  const parts: string[] = [];
  for (let start = 0; start < bytes.length; start += 0x8000) {
    parts.push(String.fromCharCode(...bytes.subarray(start, start + 0x8000)));
  }
  return btoa(parts.join(''));
}

function base64ToBytes(text: string): Uint8Array {
  // A copy, since a small buffer is a part of a larger one.
  if (typeof Buffer !== 'undefined') return new Uint8Array(Buffer.from(text, 'base64'));
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}
