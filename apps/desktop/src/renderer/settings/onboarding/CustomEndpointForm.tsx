/*
 * Asks for a provider and whatever that provider needs: a key or AWS credentials, an address,
 * models. The presets come first, built in for Anthropic and fetched for the multi-provider
 * backend, and the fields mount only once they are there. From then on a single form object holds
 * what the user enters; the helpers of endpoint-form turn one form into the next and finally read
 * it into values for onSubmit. The chosen preset decides which fields show and whether models are
 * loaded for the tier pickers.
 */
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import type { ProviderModel } from '@orvik/shared/protocol/areas/connections';
import { type ReactNode, useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Segmented } from '../../ui/kit/Choice.tsx';
import { SecretField, TextField } from '../../ui/kit/Field.tsx';
import { Progress } from '../../ui/kit/Surface.tsx';
import {
  chooseApi,
  choosePreset,
  createEndpointForm,
  type EndpointForm,
  type EndpointFormContext,
  findPreset,
  MODEL_TIERS,
  readEndpointForm,
  typeBaseUrl,
} from '../connections/endpoint-form.ts';
import { ANTHROPIC_PRESETS, BEDROCK, CUSTOM, getOmniPresets } from '../connections/endpoint-presets.ts';
import type { EndpointSetupValues } from '../connections/setup-payload.ts';
import { SettingsSelect } from '../primitives/SettingsSelectRow.tsx';
import { StepError } from './StepCard.tsx';

/** The connection that the form changes. */
export interface EditedEndpoint
  extends Pick<LlmConnection, 'baseUrl' | 'models' | 'customEndpoint' | 'omniAuthProvider'> {
  /** Its key as the server shows it. */
  maskedKey?: string | undefined;
}

export interface CustomEndpointFormProps {
  /** For a submit button elsewhere in the card. */
  formId: string;
  /** For the multi-provider backend. */
  isOmni: boolean;
  /**
   * Read once, when the fields mount, to fill the form; its masked key and address are also
   * consulted later.
   */
  editInitialValues?: EditedEndpoint | undefined;
  disabled: boolean;
  /** What the server said about the last attempt. */
  errorMessage?: string | undefined;
  onSubmit: (values: EndpointSetupValues) => void;
}

/** Asks for a key, and for an endpoint where it isn't the provider's own. */
export function CustomEndpointForm(props: CustomEndpointFormProps) {
  // The fields are kept back while this is null, because they build their first form from the
  // context and wouldn't rebuild it when the presets arrive.
  const context = useFormContext(props.isOmni);
  return context && <Fields {...props} context={context} />;
}

function Fields(props: CustomEndpointFormProps & { context: EndpointFormContext }) {
  const { formId, editInitialValues: edited, disabled, errorMessage, onSubmit, context } = props;
  const t = useT();
  const [form, setForm] = useState(() => createEndpointForm(context, edited));
  // Any edit clears the form's own error, unless the change brings a new one: fields is spread
  // last, so change({ error }) in submit still sets it. The merge is shallow and starts from the
  // form of this render, so nested objects must be passed whole, and of two calls in one event the
  // last wins.
  const change = (fields: Partial<EndpointForm>) => setForm({ ...form, error: undefined, ...fields });
  const preset = findPreset(context, form.presetKey);
  const isBedrock = form.presetKey === BEDROCK;
  const isCustom = form.presetKey === CUSTOM;
  // Bedrock passes undefined, which loads nothing, so no tier pickers appear for it.
  const { models: tierModels, isLoading } = useProviderModels(isBedrock ? undefined : preset?.authProvider);
  // The address shows for a custom endpoint, for a preset that takes one, and for a preset with a
  // fixed address unless it has a profile.
  const hasUrl = isCustom || preset?.takesUrl || (preset?.url && !preset.profile);
  // A profile rules the models field out. Otherwise it shows unless the preset has its own models,
  // and Bedrock gets it even then.
  const hasModels = !preset?.profile && (!preset?.hasOwnModels || isBedrock);

  const submit = () => {
    // The last argument is true exactly when the tier pickers are on screen, so the reader knows
    // whether models were to be chosen there.
    const result = readEndpointForm(form, context, tierModels.length > 0);
    if ('error' in result) return change({ error: result.error });
    const { values } = result;
    // An edited connection that had an address and now yields none must say so with null. Leaving
    // the field out wouldn't tell "remove it" from "not mentioned". A new connection, or one that
    // had no address, passes its values on as they are.
    onSubmit(edited?.baseUrl && !values.baseUrl ? { ...values, baseUrl: null } : values);
  };
  // The form's own complaint goes before the server's. Once an edit clears it, the server's
  // message shows again if the parent still passes one.
  const error = form.error ?? errorMessage;
  return (
    <form
      id={formId}
      className="step-body"
      onSubmit={(event) => {
        event.preventDefault();
        // The submit button is outside this form and the disabled prop doesn't reach it, so the
        // check has to be made here too.
        if (!disabled) submit();
      }}
    >
      <Labelled label={t('apiSetup.provider')}>
        <SettingsSelect
          className="w-full"
          aria-label={t('apiSetup.provider')}
          searchable
          value={form.presetKey}
          onValueChange={(key) => setForm(choosePreset(form, context, key))}
          disabled={disabled}
          options={context.presets.map(({ key, label }) => ({
            value: key,
            label: label ?? t('apiSetup.customEndpoint'),
          }))}
        />
      </Labelled>
      {hasUrl && (
        <TextField
          label={t('apiSetup.baseUrl')}
          placeholder="https://"
          spellCheck={false}
          value={form.baseUrl}
          onValueChange={(url) => setForm(typeBaseUrl(form, context, url))}
          disabled={disabled}
        />
      )}
      {isCustom && (
        <Labelled label={t('apiSetup.apiFormat')}>
          <Segmented
            aria-label={t('apiSetup.apiFormat')}
            value={form.api}
            onValueChange={(api) => setForm(chooseApi(form, api))}
            disabled={disabled}
            options={[
              { value: 'anthropic-messages', label: t('apiSetup.format.anthropicCompatible') },
              { value: 'openai-completions', label: t('apiSetup.format.openaiCompatible') },
            ]}
          />
        </Labelled>
      )}
      {isBedrock ? (
        <BedrockFields form={form} onChange={change} disabled={disabled} />
      ) : (
        <SecretField
          autoFocus
          label={t('apiSetup.apiKey')}
          description={edited?.maskedKey && t('apiSetup.keyUnchanged')}
          placeholder={edited?.maskedKey ?? preset?.keyHint}
          value={form.apiKey}
          onValueChange={(apiKey) => change({ apiKey })}
          disabled={disabled}
        />
      )}
      {hasModels && (
        <TextField
          label={t('apiSetup.models')}
          description={t('apiSetup.modelsHelper')}
          spellCheck={false}
          value={form.modelsText}
          onValueChange={(modelsText) => change({ modelsText })}
          disabled={disabled}
        />
      )}
      {isLoading && <Progress>{t('apiSetup.loadingModels')}</Progress>}
      {tierModels.length > 0 && <TierPickers models={tierModels} form={form} onChange={change} disabled={disabled} />}
      {error && <StepError>{error}</StepError>}
    </form>
  );
}

interface PartProps {
  form: EndpointForm;
  /**
   * Takes just the fields that differ; the rest of the form is kept by the caller.
   */
  onChange: (fields: Partial<EndpointForm>) => void;
  disabled: boolean;
}

/**
 * Draws one select per model tier, each offering the same full list. A pick hands over a copy of
 * the whole tiers object with one entry replaced, as the caller's merge would otherwise drop the
 * other tiers. An empty entry is passed as undefined, so that the placeholder shows.
 */
function TierPickers({
  models,
  form: { tiers },
  onChange,
  disabled,
}: PartProps & { models: readonly ProviderModel[] }) {
  const t = useT();
  const options = models.map(({ id, name }) => ({ value: id, label: name }));
  return MODEL_TIERS.map((tier) => {
    const name = t(`apiSetup.modelTier.${tier}`);
    return (
      <Labelled key={tier} label={name} description={t(`apiSetup.modelTier.${tier}Desc`)}>
        <SettingsSelect
          className="w-full"
          aria-label={name}
          searchable
          searchPlaceholder={t('apiSetup.searchModels')}
          placeholder={t('apiSetup.chooseModel')}
          value={tiers[tier] || undefined}
          onValueChange={(id) => onChange({ tiers: { ...tiers, [tier]: id } })}
          options={options}
          disabled={disabled}
        />
      </Labelled>
    );
  });
}

/**
 * The three key fields show only for 'iam_credentials', the region for both ways. Switching to
 * 'environment' hides the keys but doesn't empty them, so they are back after switching again.
 */
function BedrockFields({ form, onChange, disabled }: PartProps) {
  const t = useT();
  return (
    <>
      <Labelled label={t('apiSetup.authMethod')}>
        <Segmented
          aria-label={t('apiSetup.authMethod')}
          value={form.bedrockAuthMethod}
          onValueChange={(bedrockAuthMethod) => onChange({ bedrockAuthMethod })}
          disabled={disabled}
          options={[
            { value: 'iam_credentials', label: t('apiSetup.credentials.iam') },
            { value: 'environment', label: t('apiSetup.credentials.environment') },
          ]}
        />
      </Labelled>
      {form.bedrockAuthMethod === 'iam_credentials' && (
        <>
          <TextField
            label={t('apiSetup.accessKeyId')}
            placeholder="AKIA..."
            spellCheck={false}
            value={form.accessKeyId}
            onValueChange={(accessKeyId) => onChange({ accessKeyId })}
            disabled={disabled}
          />
          <SecretField
            label={t('apiSetup.secretKey')}
            placeholder={t('apiSetup.secretAccessKey')}
            value={form.secretAccessKey}
            onValueChange={(secretAccessKey) => onChange({ secretAccessKey })}
            disabled={disabled}
          />
          <SecretField
            label={t('apiSetup.sessionToken')}
            placeholder={t('apiSetup.temporaryCredentials')}
            value={form.sessionToken}
            onValueChange={(sessionToken) => onChange({ sessionToken })}
            disabled={disabled}
          />
        </>
      )}
      <TextField
        label={t('apiSetup.region')}
        placeholder="us-east-1"
        spellCheck={false}
        value={form.awsRegion}
        onValueChange={(awsRegion) => onChange({ awsRegion })}
        disabled={disabled}
      />
    </>
  );
}

/** For controls that carry their name themselves. */
function Labelled({ label, description, children }: { label: string; description?: string; children: ReactNode }) {
  return (
    <div>
      <div className="field-label">
        {label}
        {description && <span className="ms-2 type-small text-tertiary">{description}</span>}
      </div>
      {children}
    </div>
  );
}

/** Null until the server has named its providers. */
function useFormContext(isOmni: boolean): EndpointFormContext | null {
  // The Anthropic presets are built in, so that form shows at the first render. For the other
  // backend null means that the list is still on its way.
  const [context, setContext] = useState<EndpointFormContext | null>(
    isOmni ? null : { presets: ANTHROPIC_PRESETS, isOmni },
  );
  useEffect(() => {
    if (!isOmni) return;
    // Goes false on unmount or when isOmni changes, so that a late answer is ignored.
    let isCurrent = true;
    const use = (providers: Parameters<typeof getOmniPresets>[0]) => {
      if (isCurrent) setContext({ presets: getOmniPresets(providers), isOmni });
    };
    bridge()
      .getOmniApiKeyProviders()
      .then(use, (error) => {
        console.error('[Onboarding] Failed to load the providers:', error);
        // A failure counts as an empty list. With the context left at null, the form would never
        // appear.
        use([]);
      });
    return () => {
      isCurrent = false;
    };
  }, [isOmni]);
  return context;
}

/**
 * Stands for "none" before loading, without a provider and after a failure alike; the tier pickers
 * check the length and stay away in all three cases.
 */
const NO_MODELS: readonly ProviderModel[] = [];

/**
 * Loads the models of one provider and again whenever the provider changes. The answer is stored
 * together with the provider it belongs to, so the result can be told from that of the provider
 * chosen before.
 */
function useProviderModels(provider: string | undefined): { models: readonly ProviderModel[]; isLoading: boolean } {
  const [loaded, setLoaded] = useState<{ provider: string; models: readonly ProviderModel[] }>();
  useEffect(() => {
    if (!provider) return;
    let isCurrent = true;
    const use = (models: readonly ProviderModel[]) => {
      if (isCurrent) setLoaded({ provider, models });
    };
    bridge()
      .getOmniProviderModels(provider)
      .then(
        ({ models }) => use(models),
        (error) => {
          console.error('[Onboarding] Failed to load the models:', error);
          // Stored like a real answer, which ends the loading state; the form stays usable without
          // pickers.
          use(NO_MODELS);
        },
      );
    return () => {
      isCurrent = false;
    };
  }, [provider]);
  // Derived, not stored, so a change takes effect in the same render: with models of 'a' loaded
  // and 'b' just chosen, this is false, the list is empty and isLoading is true. Without a
  // provider both sides may be undefined and equal, which is why the next line checks provider as
  // well.
  const isLoaded = loaded?.provider === provider;
  return { models: (provider && isLoaded && loaded?.models) || NO_MODELS, isLoading: Boolean(provider) && !isLoaded };
}
