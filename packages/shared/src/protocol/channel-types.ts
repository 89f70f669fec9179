import type { SessionPushes, SessionRequests } from './areas/sessions.ts';

/**
 * Request channel → the call as a function type. Each file in `areas/` holds one area of the channel table; a new
 * one is added to the `extends` list. A channel that no area describes yet takes and gives `unknown`.
 */
export interface RpcRequestTypes extends SessionRequests {}

/** Pushed channel → the listener's arguments, likewise. */
export interface RpcPushTypes extends SessionPushes {}

export type RequestArgs<C extends string> = C extends keyof RpcRequestTypes
  ? RpcRequestTypes[C] extends (...args: infer A) => unknown
    ? A
    : never
  : unknown[];

export type RequestResult<C extends string> = C extends keyof RpcRequestTypes
  ? RpcRequestTypes[C] extends (...args: never[]) => infer R
    ? R
    : never
  : unknown;

export type PushArgs<C extends string> = C extends keyof RpcPushTypes
  ? RpcPushTypes[C] extends unknown[]
    ? RpcPushTypes[C]
    : never
  : unknown[];
