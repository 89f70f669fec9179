import type { Interaction, InteractionResponse } from './types.ts';

export interface InteractionCardProps {
  interaction: Interaction;
  onRespond: (response: InteractionResponse) => void;
}

/** What the agent asks, with the buttons to answer it. Fills the place of the text field. @contract */
export function InteractionCard(_props: InteractionCardProps) {
  return null;
}
