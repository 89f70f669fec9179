import { useAtomValue } from 'jotai';
import { authRequestsAtomFamily, permissionRequestsAtomFamily } from '../session/atoms.ts';
import type { SessionMeta } from '../session/types.ts';

export type RunState = 'needsYou' | 'working' | 'failed' | 'planReady';

/** What a session's agent is doing, where that matters more than what the session is about. */
export function useRunState({ id, isProcessing, lastMessageRole }: SessionMeta): RunState | null {
  const permissions = useAtomValue(permissionRequestsAtomFamily(id));
  const signIns = useAtomValue(authRequestsAtomFamily(id));
  if (permissions.length + signIns.length > 0) return 'needsYou';
  if (isProcessing) return 'working';
  if (lastMessageRole === 'error') return 'failed';
  return lastMessageRole === 'plan' ? 'planReady' : null;
}
