/*
 * Runs the set-up wizard in a window of its own, with a language choice in the corner. It first
 * asks whether connections exist, since that answer shapes the set-up and must be known before it
 * is created. After that the set-up holds the state, and this code adds what is special here: the
 * way back, putting off, and making a saved connection the default.
 */
import { useEffect, useState } from 'react';
import { useWindowCloseHandler } from '../../app/shell/use-window-close-handler.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import type { ConnectionSetup, OnboardingStep } from '../connections/connection-setup.ts';
import { useLlmConnectionSetup } from '../connections/use-llm-connection-setup.ts';
import { changeLanguage, LANGUAGE_OPTIONS, useLanguage } from '../language.ts';
import { SettingsSelect } from '../primitives/SettingsSelectRow.tsx';
import { OnboardingWizard } from './OnboardingWizard.tsx';
import { getWizardHandlers, METHODS } from './wizard-handlers.ts';

/** Fills a new window until a model is connected, or the user puts that off. */
export function FirstSetup({ onFinish }: { onFinish: () => void }) {
  useWindowCloseHandler();
  // Null while the answer is pending; nothing is drawn then, because the set-up below reads its
  // options at the first render alone.
  const [hasConnections, setHasConnections] = useState<boolean | null>(null);
  useEffect(() => {
    bridge()
      .listLlmConnections()
      .then(
        (connections) => setHasConnections(connections.length > 0),
        (error) => {
          console.error('[Onboarding] Failed to load the connections:', error);
          // A failed request is treated like an empty list, so the wizard still opens.
          setHasConnections(false);
        },
      );
  }, []);
  return hasConnections === null ? null : <Setup isExistingUser={hasConnections} onFinish={onFinish} />;
}

function Setup({ isExistingUser, onFinish }: { isExistingUser: boolean; onFinish: () => void }) {
  const { state, setup } = useLlmConnectionSetup({
    initial: { isExistingUser },
    // The default one is what can't be used.
    onSaved: (slug) => void (isExistingUser && makeDefault(slug)),
  });
  const putOff = async () => {
    try {
      // The wizard closes only after this has succeeded; on failure it stays open with a message.
      await bridge().deferSetup();
      onFinish();
    } catch (error) {
      toast.failure(error);
    }
  };
  return (
    <>
      <OnboardingWizard
        className="h-full"
        {...getWizardHandlers(setup)}
        state={state}
        onBack={() => goBack(setup, state.step)}
        onSkipSetup={() => void putOff()}
        onChooseLocalModel={() => setup.goTo('local-model')}
        onFinish={onFinish}
      />
      <LanguageChoice />
    </>
  );
}

/**
 * From the local model the way leads back to the key form, from there to the provider choice, and
 * from other steps to the welcome.
 */
function goBack(setup: ConnectionSetup, step: OnboardingStep): void {
  if (step === 'local-model') setup.goTo('credentials', METHODS.api_key);
  else setup.goTo(step === 'credentials' ? 'provider-select' : 'welcome');
}

async function makeDefault(slug: string): Promise<void> {
  try {
    await bridge().setDefaultLlmConnection(slug);
  } catch (error) {
    // Only logged: the caller doesn't wait for this, so the wizard goes on regardless.
    console.error('[Onboarding] Failed to make the new connection the default:', error);
  }
}

/** Nobody should have to set up a model in a language that they can't read. */
function LanguageChoice() {
  // No state is kept here; useLanguage supplies the new value once the window has switched.
  const t = useT();
  return (
    <div className="setup-corner">
      <SettingsSelect
        aria-label={t('settings.appearance.language')}
        menuWidth={160}
        value={useLanguage()}
        onValueChange={(language) => void changeLanguage(language)}
        options={LANGUAGE_OPTIONS}
      />
    </div>
  );
}
