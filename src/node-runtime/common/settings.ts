// Every environment variable that the node reads. The README's table is written from this one.

interface Setting<Value> {
  /** What the value looks like, as the README says it. */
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

/** The README's table of settings. */
export const settingsTable = (): string =>
  [
    '| variable | form | default | meaning |',
    '| --- | --- | --- | --- |',
    ...Object.entries(SETTINGS).map(
      ([name, { form, fallback, meaning }]) =>
        `| \`${name}\` | ${form} | ${fallback && `\`${fallback}\``} | ${meaning} |`,
    ),
  ].join('\n');
