/*
 * Asks whether the agent may use a tool, and reports allow, always allow or deny through one
 * callback. Known risks of the request steer the look: they give the card its danger tone and are
 * listed as pills.
 */
import type { PermissionRequest } from '@orvik/shared/protocol/messages';
import { Info, TriangleAlert } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Card, CardTip, CommandBlock } from './card-parts.tsx';
import { getInteractionTone, getKnownRisks } from './risks.ts';
import type { InteractionResponse } from './types.ts';

export interface PermissionRequestCardProps {
  request: PermissionRequest;
  onResponse: (response: InteractionResponse) => void;
}

export function PermissionRequestCard({ request, onResponse }: PermissionRequestCardProps) {
  const t = useT();
  const { toolName, description, command, canRemember } = request;
  // Risks without a text are left out and don't raise the tone either: a request with just unknown
  // ones shows as info, without pills.
  const risks = getKnownRisks(request.risks);
  const tone = getInteractionTone({ type: 'permission', data: request });
  // Only an explicit false takes the choice away; a request that leaves canRemember out still
  // offers it. Button and tip go by this same value, so they come and go together.
  const canAlwaysAllow = canRemember !== false;
  // Deny leaves alwaysAllow at false, so a refusal is not reported as a lasting one.
  const respond = (allowed: boolean, alwaysAllow = false) => onResponse({ type: 'permission', allowed, alwaysAllow });
  return (
    <Card
      tone={tone}
      icon={tone === 'danger' ? <TriangleAlert /> : <Info />}
      title={t('chat.permissionRequired')}
      tutorialId="permission-banner"
    >
      <div>
        <b>{t('chat.permissionTool')}</b> <span className="type-code">{toolName}</span>
        {description && <p className="whitespace-pre-line">{description}</p>}
      </div>
      {risks.length > 0 && (
        <div className="actions" title={t('chat.permissionRiskHint')}>
          {risks.map(({ risk, textKey }) => (
            <span key={risk} className="pill">
              {t(textKey)}
            </span>
          ))}
        </div>
      )}
      {command && <CommandBlock>{command}</CommandBlock>}
      <div className="actions">
        <Button variant="primary" data-tutorial="permission-allow-button" onClick={() => respond(true)}>
          {t('chat.permissionAllow')}
        </Button>
        {canAlwaysAllow && <Button onClick={() => respond(true, true)}>{t('chat.permissionAlwaysAllow')}</Button>}
        <span className="fill" />
        <Button variant="ghost" onClick={() => respond(false)}>
          {t('chat.permissionDeny')}
        </Button>
      </div>
      {canAlwaysAllow && <CardTip>{t('chat.permissionAlwaysAllowTip')}</CardTip>}
    </Card>
  );
}
