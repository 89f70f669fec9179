/*
 * Puts the connection set-up into a fullscreen dialog. Without a connection, NewSetup first asks
 * for a method; with one, EditSetup derives the method and fetches the masked key where needed.
 * Both end in Setup, which runs the wizard from the credentials step and closes the overlay when
 * it finishes.
 */
import type { LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { DialogFrame } from '../../ui/kit/Dialog.tsx';
import { ApiSetupStep } from '../onboarding/ApiSetupStep.tsx';
import type { EditedEndpoint } from '../onboarding/CustomEndpointForm.tsx';
import { OnboardingWizard, SetupFrame } from '../onboarding/OnboardingWizard.tsx';
import { getWizardHandlers } from '../onboarding/wizard-handlers.ts';
import { methodOfConnection, usesAccount } from './method-of.ts';
import type { LlmSetupMethod } from './setup-payload.ts';
import { useLlmConnectionSetup } from './use-llm-connection-setup.ts';

export interface ConnectionOverlayProps {
  /** The connection to change or to sign in to again; absent for a new one. */
  connection?: LlmConnectionWithStatus | undefined;
  onClose: () => void;
}

/** Sets a connection up over the whole window, as on the first start. */
export function ConnectionOverlay({ connection, onClose }: ConnectionOverlayProps) {
  const t = useT();
  return (
    <DialogFrame
      isFullscreen
      open
      onOpenChange={(open) => !open && onClose()}
      label={t('onboarding.apiSetup.title')}
      className="fullscreen-overlay fullscreen-overlay-background"
    >
      {connection ? <EditSetup connection={connection} onClose={onClose} /> : <NewSetup onClose={onClose} />}
      <div className="setup-corner">
        <IconButton label={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
      </div>
    </DialogFrame>
  );
}

/**
 * Choosing and confirming are separate states. Going back from Setup resets only the confirmation,
 * so the earlier method is still selected and its segment is the one shown first.
 */
function NewSetup({ onClose }: { onClose: () => void }) {
  const [method, setMethod] = useState<LlmSetupMethod>();
  const [isChosen, setChosen] = useState(false);
  if (method && isChosen) return <Setup method={method} onBack={() => setChosen(false)} onClose={onClose} />;
  return (
    <SetupFrame className="h-full">
      <ApiSetupStep
        selectedMethod={method}
        onSelect={setMethod}
        onContinue={() => setChosen(true)}
        onBack={onClose}
        initialSegment={method?.startsWith('omni') ? 'omni' : 'anthropic'}
      />
    </SetupFrame>
  );
}

function EditSetup({
  connection,
  onClose,
}: Required<ConnectionOverlayProps> & { connection: LlmConnectionWithStatus }) {
  const { slug } = connection;
  const method = methodOfConnection(connection);
  // A connection that uses an account has no key to fetch, so its values are ready on the first
  // render. For the others this stays undefined until the effect has an answer.
  const [edited, setEdited] = useState<EditedEndpoint | undefined>(usesAccount(method) ? connection : undefined);
  // Only what stood there when it opened: a change elsewhere must not empty the fields.
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once
  useEffect(() => {
    // Already filled for an account, so the server is not asked.
    if (edited) return;
    let isCurrent = true;
    bridge()
      .getLlmConnectionApiKey(slug)
      .catch((error) => {
        // A failed read counts as no masked key: the form still opens, only without it.
        console.error('[Settings] Failed to read the masked key:', error);
        return null;
      })
      .then((maskedKey) => isCurrent && setEdited({ ...connection, maskedKey: maskedKey ?? undefined }));
    // An answer that arrives after unmounting, or for an earlier slug, is dropped.
    return () => {
      isCurrent = false;
    };
  }, [slug]);
  // Renders nothing until the values are there, so that the wizard gets them from its first
  // render. Back closes the overlay, since no choice of method comes before this.
  return edited && <Setup {...{ method, edited, onClose }} editedSlug={slug} onBack={onClose} />;
}

interface SetupProps {
  method: LlmSetupMethod;
  editedSlug?: string | undefined;
  edited?: EditedEndpoint | undefined;
  onBack: () => void;
  onClose: () => void;
}

/**
 * Starts at the credentials because the method is already known here, which skips the welcome and
 * the choice of provider. The edited slug makes the set-up save to that connection instead of a
 * new one.
 */
function Setup({ method, editedSlug, edited, onBack, onClose }: SetupProps) {
  const { state, setup } = useLlmConnectionSetup({
    initial: { step: 'credentials', apiSetupMethod: method, isExistingUser: true },
    editedSlug,
  });
  return (
    <OnboardingWizard
      className="h-full"
      {...getWizardHandlers(setup)}
      state={state}
      editInitialValues={edited}
      onBack={onBack}
      onFinish={onClose}
    />
  );
}
