/*
 * Renders the form that connects a model server by its endpoint and a list of model names. Both
 * fields are plain text here; the names are parsed from their text on each render, and the same
 * list decides the error and what is sent. Submitting passes the values to the parent, whose
 * status then comes back to lock the fields or show a failure.
 */
import { useState } from 'react';
import { Trans } from 'react-i18next';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { parseModels } from '../connections/endpoint-form.ts';
import { StepCard, StepError } from './StepCard.tsx';

export interface LocalModelStepProps {
  onSubmitLocalModel: (server: { baseUrl: string; models: string[] }) => void;
  onBack: () => void;
  /**
   * While it is 'validating' the fields are locked and submits are ignored; 'error' shows the
   * message, provided there is one.
   */
  status: 'idle' | 'validating' | 'error';
  errorMessage: string | undefined;
}

export function LocalModelStep({ onSubmitLocalModel, onBack, status, errorMessage }: LocalModelStepProps) {
  const t = useT();
  const [baseUrl, setBaseUrl] = useState('');
  const [modelsText, setModelsText] = useState('');
  // Set by the first attempt to submit and not reset. Empty fields are therefore not marked before
  // the user has tried, and from then on the marks follow the typing.
  const [isChecked, setChecked] = useState(false);
  const isBusy = status === 'validating';
  const models = parseModels(modelsText);
  // Marks the form as checked before it tests the values, so that a refused submit shows why. With
  // a blank endpoint and one model, nothing is sent and only the endpoint field gets its error.
  const submit = () => {
    setChecked(true);
    if (baseUrl.trim() && models.length > 0) onSubmitLocalModel({ baseUrl: baseUrl.trim(), models });
  };
  // Puts the field's name on the left and the note that it is required on the right.
  const label = (name: string) => (
    <span className="flex items-baseline justify-between">
      {name}
      <span className="type-small text-tertiary">{t('onboarding.localModel.required')}</span>
    </span>
  );
  return (
    <StepCard
      title={t('onboarding.localModel.title')}
      description={t('onboarding.localModel.description')}
      actions={
        <>
          <Button variant="ghost" onClick={onBack}>
            {t('common.back')}
          </Button>
          <span className="fill" />
          <Button variant="primary" type="submit" form="local-model-form" isLoading={isBusy}>
            {isBusy ? t('apiSetup.testing') : t('common.connect')}
          </Button>
        </>
      }
    >
      <form
        id="local-model-form"
        className="step-body"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would reload the window.
          event.preventDefault();
          // The button sits in the card's footer, outside the form, and is tied to it by the
          // form's id. Its clicks and the Enter key thus both arrive here, where a second submit
          // is dropped while the first is still being tested.
          if (!isBusy) submit();
        }}
      >
        <TextField
          autoFocus
          label={label(t('onboarding.localModel.endpoint'))}
          placeholder={t('onboarding.localModel.endpointPlaceholder')}
          spellCheck={false}
          value={baseUrl}
          onValueChange={setBaseUrl}
          disabled={isBusy}
          error={isChecked && !baseUrl.trim() && t('onboarding.localModel.endpointRequired')}
          description={t('onboarding.localModel.endpointHelper')}
        />
        <TextField
          label={label(t('onboarding.localModel.model'))}
          placeholder={t('onboarding.localModel.modelPlaceholder')}
          spellCheck={false}
          value={modelsText}
          onValueChange={setModelsText}
          disabled={isBusy}
          error={isChecked && models.length === 0 && t('onboarding.localModel.modelRequired')}
          description={<Trans i18nKey="onboarding.localModel.modelHelper" components={{ code: <code /> }} />}
        />
        {status === 'error' && errorMessage && <StepError>{errorMessage}</StepError>}
      </form>
    </StepCard>
  );
}
