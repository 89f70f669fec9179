import type { ReactNode } from 'react';

export interface ChatDisplayProps {
  sessionId: string;
  /** What the header's menu offers, as items of a `Menu`; without it there is no such button. */
  menu?: ReactNode;
}

/** The conversation of one session: header, transcript and composer. Fills its panel. @contract */
export function ChatDisplay(_props: ChatDisplayProps) {
  return null;
}
