import type { AssistantTurn } from './types.ts';

export interface TurnCardProps {
  turn: AssistantTurn;
}

/** One answer of the agent: what it did, and what it says. @contract */
export function TurnCard(_props: TurnCardProps) {
  return null;
}
