import { is } from '../../public/common/shapes.js';
import { parseJson } from '../../public/common/text.js';
import { type NoteFailure, oncePerCause } from '../common/log.js';
import { type Environment, readSetting } from '../common/settings.js';
import { guard, type Route, route } from '../http/route.js';

const Servers = is.list(
  is.object({
    urls: (value): value is unknown => Array.isArray(value) || typeof value === 'string',
  }),
  { max: 6 },
);
/** The addresses of one server, as a browser takes them. */
const UsableUrls = is.list(is.text({ max: 239, pattern: /^(?:stuns?|turns?):/ }), {
  min: 1,
  max: 5,
});

const urlsOf = ({ urls }: { readonly urls?: unknown }): readonly unknown[] => [urls].flat();

const SETTING = 'WOVENT_RTC_ICE_SERVERS_JSON';

/** The servers that browsers can use. Calls that don't connect are the only other sign of a slip. */
function configuredServers(text: string, note: NoteFailure) {
  const servers = parseJson(text);
  if (!Servers(servers)) {
    note(`${SETTING} is ignored:`, new Error('it must be a JSON list of up to six servers'));
    return [];
  }
  const usable = servers.filter((server) => UsableUrls(urlsOf(server)));
  if (usable.length < servers.length) {
    note(
      `${SETTING}:`,
      new Error('servers without a usable "stun:" or "turn:" address are ignored'),
    );
  }
  return usable;
}

/** Tells an organization's members through which servers their meetings can connect. */
export const createMeetingIceRoute = (
  environment?: Environment,
  note: NoteFailure = oncePerCause(),
): Route =>
  route({
    path: '/api/orgs/{organizationId}/meetings/ice',
    methods: ['GET'],
    otherMethods: 'pass',
    guards: [guard.organizationMember],
    serve({ ids }) {
      const servers = configuredServers(readSetting(SETTING, environment), note);
      return {
        organizationId: ids.organizationId,
        iceServers: servers,
        remoteConnectivityConfigured: servers.some((server) =>
          urlsOf(server).some(is.text({ pattern: /^turns?:/ })),
        ),
        note: 'Without a configured TURN service, Internet/NAT traversal is not assured.',
      };
    },
  });
