// Every environment variable that the node reads. The table in docs/settings.md is written from this one.

interface Setting<Value> {
  /** How the documentation describes the possible values. */
  readonly form: string;
  readonly fallback: string;
  readonly meaning: string;
  read(text: string): Value;
}

const text = (form: string, fallback: string, meaning: string): Setting<string> => ({
  form,
  fallback,
  meaning,
  read: (value) => value,
});

const number = (form: string, fallback: string, meaning: string): Setting<number> => ({
  form,
  fallback,
  meaning,
  read: Number,
});

/** On only for exactly "1", so that nothing is switched on by a misread word. */
const toggle = (meaning: string): Setting<boolean> => ({
  form: '`1` is on',
  fallback: '',
  meaning,
  read: (value) => value === '1',
});

const providerHost = (provider: string, host: string): Setting<string> =>
  text('host with an optional port', host, `Where the AI bridge reaches ${provider}, over HTTPS`);

const SETTINGS = {
  PORT: number('port number', '4173', 'Where the node listens'),
  HOST: text(
    'host name or address',
    '127.0.0.1',
    'The address that it listens on; with any other than the default, what only the owner may do on their own machine is refused',
  ),
  COLLAB_DATA_DIR: text(
    'folder',
    '',
    'Where all accounts, workspaces and documents are kept; `data` beside the README by default',
  ),
  WOVENT_GATEWAY_MODE: toggle(
    'The node stands behind an HTTPS gateway; what only the owner may do on their own machine is refused',
  ),
  WOVENT_TRUSTED_TLS_PROXY: toggle('Live channels are accepted from the proxies listed below'),
  WOVENT_TRUSTED_TLS_PROXY_IPS: text(
    'addresses with commas between them',
    '',
    'The proxies that end HTTPS in front of this node',
  ),
  WOVENT_RTC_ICE_SERVERS_JSON: text(
    'JSON list',
    '[]',
    'STUN and TURN servers for meetings beyond the local network',
  ),
  TELK_SERVICE_OWNER_APPROVED: toggle(
    'The owner wants this node to run as a service of the operating system',
  ),
  TELK_SERVICE_MODE: toggle(
    'The node works in the background behind a gateway too; the service switches this on itself',
  ),
  TELK_MODEL_ROUTE: text(
    '`professional-service` or nothing',
    '',
    'Where AI employees think: with a model service, or with the model on this machine',
  ),
  TELK_MODEL_OWNER_APPROVED: toggle('The owner approves of that model service'),
  TELK_MODEL_ENDPOINT: text(
    'address ending in `/chat/completions`',
    '',
    'Where that service answers: over HTTPS, or over HTTP on this machine',
  ),
  TELK_MODEL_NAME: text('2 to 119 characters', '', 'The model that the service is asked for'),
  TELK_MODEL_API_KEY: text('secret', '', "The service's key; needed with HTTPS"),
  WOVENT_AI_HOST_OPENAI: providerHost('OpenAI', 'api.openai.com'),
  WOVENT_AI_HOST_ANTHROPIC: providerHost('Anthropic', 'api.anthropic.com'),
  WOVENT_AI_HOST_GEMINI: providerHost('Gemini', 'generativelanguage.googleapis.com'),
  WOVENT_AI_HOST_XAI: providerHost('xAI', 'api.x.ai'),
  WOVENT_AI_HOST_PERPLEXITY: providerHost('Perplexity', 'api.perplexity.ai'),
  WOVENT_AI_HOST_MISTRAL: providerHost('Mistral', 'api.mistral.ai'),
  WOVENT_AI_HOST_DEEPSEEK: providerHost('DeepSeek', 'api.deepseek.com'),
  WOVENT_AI_HOST_OPENROUTER: providerHost('OpenRouter', 'openrouter.ai'),
  TELK_ORIGINAL_COGNITION_ENABLED: toggle(
    'Steps of a planned mission first get a hypothesis from the advisory worker',
  ),
  TELK_COGNITION_PYTHON: text('path', '', 'The interpreter of an advisory worker of your own'),
  TELK_COGNITION_WORKER: text('path', '', 'The script of an advisory worker of your own'),
  WOVENT_PUBLIC_EXPERT_SOURCE_ENABLED: toggle(
    'AI employees also get duties of their occupation from a public corpus',
  ),
  WOVENT_PUBLIC_EXPERT_SOURCE_DIR: text(
    'folder',
    '',
    'Where that corpus lies; `Wovent_TELK_Expert_Training_20261120` in the data folder by default',
  ),
  WOVENT_ONET_INFORMATION_URL: text(
    'address',
    'https://www.onetcenter.org/database.html',
    'The page on the occupational database that every role charter links to',
  ),
  FERNWICK_INVENTORY_COUNTS: text(
    'up to 140 characters',
    '',
    "For the soap client's controlled answer: its inventory's date, and its entries by supplier and kind",
  ),
  FERNWICK_DOCUMENT_COUNTS: text(
    'up to 140 characters',
    '',
    'Likewise: supplier pages matched, files validated by SHA-256, and checks awaiting review',
  ),
  FERNWICK_FORMULATION_COUNTS: text(
    'up to 140 characters',
    '',
    "Likewise: each formulation's components, and how many have candidate documents",
  ),
  FERNWICK_SCENT_LAB_COUNTS: text(
    'up to 140 characters',
    '',
    "Likewise: the earlier scent lab's masters and components",
  ),
  KRT_CORPUS_PATH: text('path', '', "The corpus from which the maker's manager takes leads"),
  KRT_LEGAL_ROOT: text('folder', '', "The maker's archive of legal documents"),
  KRT_CORPORATE_ROOT: text('folder', '', "The folder that holds the maker's five binders"),
  WOVENT_ENGINES_DIR: text(
    'folder',
    '',
    'Where `npm run setup` installs models and what runs them; `engines` beside the README by default',
  ),
  WOVENT_BROWSER: text(
    'path or name of a program',
    '',
    "The browser whose windows the desktop programs use; the machine's Edge, Chrome or Chromium by default",
  ),
  WOVENT_VESK_ADAPTER: text(
    'path of a script',
    '',
    "Another adapter than Wovent's own for the model on this machine",
  ),
  WOVENT_VESK_PYTHON: text(
    'path of a program',
    '',
    "What runs an adapter that is not JavaScript; the system's Python by default",
  ),
  WOVENT_MESH_GATEWAY_URL: text(
    'HTTPS address',
    '',
    'Where worker machines reach this node; the activation command names it',
  ),
  CF_ACCESS_CLIENT_ID: text(
    'text',
    '',
    "On a worker machine: its id at an access service in front of the node's gateway",
  ),
  CF_ACCESS_CLIENT_SECRET: text('text', '', 'The secret that goes with that id'),
  VESK_BRIEFING_TIME_ZONE: text(
    'time zone',
    '',
    "Which day it is for a briefing that the HUD asks for; the machine's own zone by default",
  ),
  VESK_VOICE_ENGINE_DIR: text(
    'folder',
    '',
    "The speech engine of a voice of your own; without it Wovent's standard voice speaks",
  ),
  VESK_SYNTHESIS_LOCK: text(
    'path',
    '',
    "The file that lets one such engine speak at a time; `voice_synthesis.lock` in the engine's folder by default",
  ),
  VESK_WAKE_REFERENCE_SHA256: text(
    'SHA-256 digest',
    '',
    "The approved reference that this voice's greeting must name",
  ),
  VESK_WAKE_PRONUNCIATION: text('text', '', 'The phonetic spelling that this greeting must name'),
  VESK_CUSTOM_TTS_QA_ENABLED: toggle('The node tries out a trained voice for all but briefings'),
  VESK_CUSTOM_TTS_MODEL: text(
    '`VESK_CUSTOM_V3_25pct` or nothing',
    '',
    'With any other value such a node does not start',
  ),
  VESK_CUSTOM_TTS_CPU_THREADS: text('2, 3 or 4', '2', 'The threads of the trained voice'),
  VESK_TRAINED_MODEL_DIR: text('folder', '', "The trained voice's model"),
  VESK_TRAINED_MANIFEST_SHA256: text('SHA-256 digest', '', "That of the model's manifest"),
  VESK_TRAINED_MANIFEST_STATUS: text('text', '', 'The `status` that the manifest must have'),
  VESK_TRAINED_BLEND_SCALE: text(
    'number',
    '',
    'The `lora_blend_scale` that the manifest must have',
  ),
  VESK_MOBILE_VOICE_GATEWAY: toggle(
    'A node that tries out a trained voice also speaks through its HTTPS gateway',
  ),
  VESK_GATEWAY_PUBLIC_HOST: text(
    'host name',
    '',
    'The name under which that gateway serves the node',
  ),
  WOVENT_LEGACY_TEST_ONLY: toggle(
    'For tests alone: rooms of organizations that are not registered can be read with their proof',
  ),
} as const;

export type SettingName = keyof typeof SETTINGS;
type SettingValue<Name extends SettingName> = ReturnType<(typeof SETTINGS)[Name]['read']>;
export type Environment = Readonly<Record<string, string | undefined>>;

/** A setting's value now; an empty variable counts as unset. */
export function readSetting<Name extends SettingName>(
  name: Name,
  environment: Environment = process.env,
): SettingValue<Name> {
  const setting = SETTINGS[name];
  return setting.read(environment[name] || setting.fallback) as SettingValue<Name>;
}

/** The table of docs/settings.md. */
export const settingsTable = (): string =>
  [
    '| variable | form | default | meaning |',
    '| --- | --- | --- | --- |',
    ...Object.entries(SETTINGS).map(
      ([name, { form, fallback, meaning }]) =>
        `| \`${name}\` | ${form} | ${fallback && `\`${fallback}\``} | ${meaning} |`,
    ),
  ].join('\n');
