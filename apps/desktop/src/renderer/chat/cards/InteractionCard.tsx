/*
 * Picks the card for the kind of question the agent asks, and translates each card's answer into
 * one common response. The response carries the type of the interaction, so the receiver can tell
 * the kinds apart.
 */
import { AdminApprovalCard } from './AdminApprovalCard.tsx';
import { CredentialCard } from './CredentialCard.tsx';
import { PermissionRequestCard } from './PermissionRequestCard.tsx';
import type { Interaction, InteractionResponse } from './types.ts';

export interface InteractionCardProps {
  interaction: Interaction;
  onRespond: (response: InteractionResponse) => void;
}

/** What the agent asks, with the buttons to answer it. Fills the place of the text field. */
export function InteractionCard({ interaction, onRespond }: InteractionCardProps) {
  const { type, data } = interaction;
  switch (type) {
    case 'permission':
      // Keyed by the request, here and below, so that a following request of the same kind gets a
      // new card. Otherwise typed credentials or a set switch would carry over to it.
      return <PermissionRequestCard key={data.requestId} request={data} onResponse={onRespond} />;
    case 'credential':
      return (
        <CredentialCard
          key={data.requestId}
          request={data}
          onResponse={(response) => onRespond({ type, ...response })}
        />
      );
    case 'admin_approval':
      return (
        <AdminApprovalCard
          key={data.requestId}
          request={data}
          onApprove={({ rememberForMinutes }) => onRespond({ type, approved: true, rememberForMinutes })}
          onCancel={() => onRespond({ type, approved: false })}
        />
      );
  }
}
