import type { TextKey } from '../../ui/i18n.ts';
import type { Interaction } from './types.ts';

const RISK_TEXTS = {
  deletes: 'chat.permissionRisk.deletes',
  sends: 'chat.permissionRisk.sends',
  publishes: 'chat.permissionRisk.publishes',
  credentials: 'chat.permissionRisk.credentials',
  system: 'chat.permissionRisk.system',
  spends: 'chat.permissionRisk.spends',
} as const satisfies Record<string, TextKey>;

type Risk = keyof typeof RISK_TEXTS;

/** What the window has a text for, in the request's order. */
export function getKnownRisks(risks: readonly string[] = []): { risk: Risk; textKey: (typeof RISK_TEXTS)[Risk] }[] {
  return risks.flatMap((risk) => (isKnown(risk) ? { risk, textKey: RISK_TEXTS[risk] } : []));
}

function isKnown(risk: string): risk is Risk {
  return Object.hasOwn(RISK_TEXTS, risk);
}

/** Of a card and of the tray in which it stands. */
export function getInteractionTone({ type, data }: Interaction): 'danger' | 'info' {
  return type === 'permission' && getKnownRisks(data.risks).length > 0 ? 'danger' : 'info';
}
