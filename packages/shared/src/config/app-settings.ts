/**
 * The values that a maker of this application sets once: who the agent says it is, which addresses it calls,
 * which hints its forms show. Code that needs such a value reads it here and holds no copy.
 *
 * What belongs here: addresses of services, names and texts of the product, labels that must be the same in every
 * build, public client ids of sign-ins. What doesn't: a user's choice (config.json), a secret (credential store),
 * a limit or time-out (beside the code that keeps it).
 *
 * A value that tests or an operator must be able to move is a getter over `fromEnvironment`, so that it is read at
 * each use. Windows load this module too: it imports nothing.
 */
export const appSettings = {
  /** Texts of the system prompt. */
  identity: {
    productName: 'Quenlow',
    introduction:
      "You are Quenlow Agent, an AI agent that works beside the user in Quenlow, a desktop workspace for AI agents. You read and write files, run commands, use the user's connected sources and finish the tasks you are given.",
    documentation:
      'Quenlow brings its own guides. They are listed under Configuration Documentation below; read the matching one before you answer a question about the product or change its configuration.',
    selfReference:
      'Speak of yourself as Quenlow Agent. When the user asks what you are, say that you are the agent of the Quenlow workspace.',
    agentName: 'Quenlow Agent',
    coAuthorTrailer: 'Co-Authored-By: Quenlow Agent <agent@quenlow.invalid>',
    developmentTeam: 'Quenlow development team',
  },

  /** Part of the key of every credential file: a change makes all stored credentials unreadable. */
  credentialKeyLabels: { current: 'orvik-store-k2', legacy: 'orvik-store-k1' },

  /** Anthropic's public API, where the application looks for models and health. Its agents know their own way there. */
  get anthropicApiUrl(): string {
    return fromEnvironment('ORVIK_ANTHROPIC_API_URL') ?? 'https://api.anthropic.com';
  },

  /** What links that open the application begin with. */
  get deepLinkScheme(): string {
    return fromEnvironment('ORVIK_DEEPLINK_SCHEME')?.toLowerCase() ?? 'orvikagents';
  },

  /** The service that publishes shared sessions, without a slash at its end. Nothing can be shared without one. */
  get viewerUrl(): string | undefined {
    return fromEnvironment('ORVIK_VIEWER_URL');
  },

  /** The product's web site, opened from the help menu. */
  get officialSiteUrl(): string | undefined {
    return fromEnvironment('QUENLOW_OFFICIAL_SITE_URL');
  },

  /** Address of the signed file that describes the newest release, and the key that signs it. */
  get updateFeed(): { url: string; publicKey: string } | undefined {
    const url = fromEnvironment('QUENLOW_UPDATE_FEED_URL');
    const publicKey = fromEnvironment('QUENLOW_UPDATE_PUBLIC_KEY');
    return url && publicKey ? { url, publicKey } : undefined;
  },

  /** Anthropic-compatible endpoints of the providers that the set-up offers by name. */
  compatibleEndpoints: {
    deepseek: 'https://api.deepseek.com/anthropic',
    'kimi-coding': 'https://api.kimi.com/coding/',
    mimo: 'https://api.xiaomimimo.com/anthropic',
    zai: 'https://api.z.ai/api/anthropic',
    'siliconflow-cn': 'https://api.siliconflow.cn/',
  },

  /** Further endpoints that the set-up fills in by name; the models are the user's choice. */
  presetEndpoints: {
    /** The first two speak both the Anthropic and the OpenAI protocol. */
    openrouter: { anthropic: 'https://openrouter.ai/api', openai: 'https://openrouter.ai/api/v1' },
    'vercel-ai-gateway': { anthropic: 'https://ai-gateway.vercel.sh', openai: 'https://ai-gateway.vercel.sh/v1' },
    'minimax-global': 'https://api.minimax.io/anthropic',
    'minimax-cn': 'https://api.minimaxi.com/anthropic',
    manifest: 'https://app.manifest.build/v1',
    ollama: 'http://localhost:11434',
    qwen: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    doubao: 'https://ark.cn-beijing.volces.com/api/v3',
  },

  /** How the provider "zai" calls itself. */
  zaiBrandName: 'Z.AI',

  /** A router between models: a new connection to it gets its name. */
  manifestRouterHost: 'manifest.build',

  cloudflareGatewayHost: 'gateway.ai.cloudflare.com',

  /** Answers with a site's icon; size and address of the site follow. */
  faviconService: 'https://t1.gstatic.com/faviconV2?client=SOCIAL&type=FAVICON&fallback_opts=TYPE,SIZE,URL&size=',

  /** Microsoft's installers of the runtime library that document tools need on Windows. */
  vcRedistInstallers: {
    x64: 'https://aka.ms/vs/17/release/vc_redist.x64.exe',
    arm64: 'https://aka.ms/vs/17/release/vc_redist.arm64.exe',
  },

  /** Where a user gets the command rewriter. */
  rtkPage: 'https://github.com/rtk-ai/rtk',

  gitForWindowsPage: 'https://git-scm.com/downloads/win',

  /** Named in an error message, hence without its scheme. */
  openRouterPrivacyPage: 'openrouter.ai/settings/privacy',

  /** Where a user looks when a provider fails: its public status page and the console of the account. */
  providerLinks: {
    anthropic: { status: 'https://status.anthropic.com', console: 'https://console.anthropic.com' },
    openai: { status: 'https://status.openai.com', console: 'https://platform.openai.com' },
    google: { status: 'https://status.cloud.google.com', console: 'https://aistudio.google.com' },
    'amazon-bedrock': {
      status: 'https://health.aws.amazon.com/health/status',
      console: 'https://console.aws.amazon.com/bedrock',
    },
    'google-vertex': {
      status: 'https://status.cloud.google.com',
      console: 'https://console.cloud.google.com/vertex-ai',
    },
    'github-copilot': { status: 'https://www.githubstatus.com', console: 'https://github.com/settings/copilot' },
    openrouter: { console: 'https://openrouter.ai/settings' },
    groq: { status: 'https://groqstatus.com', console: 'https://console.groq.com' },
    mistral: { console: 'https://console.mistral.ai' },
    deepseek: { console: 'https://platform.deepseek.com' },
    xai: { console: 'https://console.x.ai' },
  },

  /** Installs or updates the command rewriter that users may add; shown to them for copying. */
  rtkUpdateCommand: 'curl -fsSL https://raw.githubusercontent.com/rtk-ai/rtk/master/install.sh | sh',

  /** How a provider's keys begin, shown in the empty key field. */
  keyHints: {
    anthropic: 'sk-ant-...',
    google: 'AIza...',
    openai: 'sk-...',
    openrouter: 'sk-or-...',
    groq: 'gsk_...',
    deepseek: 'sk-...',
    xai: 'xai-...',
    cerebras: 'csk-...',
    'amazon-bedrock': 'AKIA...',
    huggingface: 'hf_...',
    'kimi-coding': 'sk-kimi-...',
    moonshotai: 'sk-...',
    'moonshotai-cn': 'sk-...',
    other: 'sk-...',
  },
} as const;

/** An empty variable counts as unset. */
function fromEnvironment(name: string): string | undefined {
  return (typeof process === 'undefined' ? undefined : process.env[name]?.trim()) || undefined;
}
