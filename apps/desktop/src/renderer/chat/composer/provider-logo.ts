/*
 * Picks a logo address for a model connection. For the compatible types the endpoint's address is
 * looked at first, since it tells more than the type; then the type decides, and for the omni
 * types the auth provider. A logo is either a bundled shape or the address of a favicon from the
 * service in the app settings.
 */
import { appSettings } from '@orvik/shared/config/app-settings';

/** One-coloured shapes from Simple Icons (CC0), by name. Data addresses: a page opened as a file can't use files as masks. */
const SHAPES = import.meta.glob<string>('./logos/*.svg', { eager: true, query: '?inline', import: 'default' });

/**
 * Built once when the module loads, so SHAPES has to stand above it. A shape without a file of
 * that name is undefined here.
 */
const LOGOS = {
  openrouter: getShape('openrouter'),
  ollama: getShape('ollama'),
  anthropic: getShape('anthropic'),
  openai: getFavicon('openai.com'),
  vercel: getShape('vercel'),
  google: getShape('google'),
  kimi: getShape('kimi'),
  minimax: getShape('minimax'),
  mistral: getShape('mistral'),
  aws: getFavicon('aws.amazon.com'),
  huggingface: getShape('huggingface'),
  copilot: getShape('copilot'),
  azure: getFavicon('azure.microsoft.com'),
};

type LogoKey = keyof typeof LOGOS;

/** What an endpoint's address holds, in the order in which it is looked for. */
const HOSTS: readonly [pattern: string, key: LogoKey][] = [
  ['openrouter.ai', 'openrouter'],
  ['ollama', 'ollama'],
  ['api.anthropic.com', 'anthropic'],
  ['api.openai.com', 'openai'],
  ['v0.dev', 'vercel'],
  ['vercel', 'vercel'],
  ['generativelanguage.googleapis.com', 'google'],
  ['ai.google.dev', 'google'],
  ['kimi.com', 'kimi'],
  ['moonshot.ai', 'kimi'],
  ['moonshot.cn', 'kimi'],
  ['minimax.io', 'minimax'],
  ['minimaxi.com', 'minimax'],
  ['mistral.ai', 'mistral'],
  ['bedrock', 'aws'],
  ['huggingface.co', 'huggingface'],
];

/**
 * Auth providers whose logo is already in LOGOS; several ids may share one.
 */
const PROVIDERS: Readonly<Record<string, LogoKey>> = {
  openai: 'openai',
  'openai-codex': 'openai',
  anthropic: 'anthropic',
  'github-copilot': 'copilot',
  openrouter: 'openrouter',
  google: 'google',
  'kimi-coding': 'kimi',
  moonshotai: 'kimi',
  'moonshotai-cn': 'kimi',
  minimax: 'minimax',
  'minimax-global': 'minimax',
  'minimax-cn': 'minimax',
  mistral: 'mistral',
  'amazon-bedrock': 'aws',
  'azure-openai-responses': 'azure',
  huggingface: 'huggingface',
  'vercel-ai-gateway': 'vercel',
};

/**
 * Auth providers without an entry in LOGOS: their favicon is asked for by domain.
 */
const PROVIDER_DOMAINS: Readonly<Record<string, string>> = {
  cerebras: 'cerebras.ai',
  'cloudflare-ai-gateway': 'cloudflare.com',
  deepseek: 'deepseek.com',
  'google-vertex': 'cloud.google.com',
  groq: 'groq.com',
  xai: 'x.ai',
  zai: 'z.ai',
};

/** Address of the logo that stands for a connection; undefined when none is known. */
export function getProviderLogoUrl(
  providerType: string,
  baseUrl?: string,
  omniAuthProvider?: string,
): string | undefined {
  // Without a hit here the switch below still decides: an unknown host under openai_compat ends
  // with the OpenAI logo, under omni_compat with that of its auth provider, if there is one.
  if (/^(?:openai|omni)_compat$/.test(providerType) && baseUrl) {
    const key = inferProviderFromBaseUrl(baseUrl);
    if (key) return LOGOS[key];
    if (baseUrl.includes(appSettings.manifestRouterHost)) return getFavicon(`app.${appSettings.manifestRouterHost}`);
  }
  switch (providerType) {
    case 'anthropic':
      return LOGOS.anthropic;
    case 'openai':
    case 'openai_compat':
      return LOGOS.openai;
    case 'copilot':
      return LOGOS.copilot;
    case 'omni':
    case 'omni_compat': {
      const key = omniAuthProvider && PROVIDERS[omniAuthProvider];
      const domain = omniAuthProvider && PROVIDER_DOMAINS[omniAuthProvider];
      if (key) return LOGOS[key];
      return domain ? getFavicon(domain) : undefined;
    }
    default: {
      // Other types have nothing but their address to go by.
      const key = baseUrl && inferProviderFromBaseUrl(baseUrl);
      return key ? LOGOS[key] : undefined;
    }
  }
}

function inferProviderFromBaseUrl(baseUrl: string): LogoKey | undefined {
  const address = baseUrl.toLowerCase();
  return HOSTS.find(([pattern]) => address.includes(pattern))?.[1];
}

function getShape(name: string): string | undefined {
  // The key has to be spelled just as the glob above returns it, with the leading "./".
  return SHAPES[`./logos/${name}.svg`];
}

function getFavicon(domain: string): string {
  return `${appSettings.faviconService}128&url=https://${domain}`;
}
