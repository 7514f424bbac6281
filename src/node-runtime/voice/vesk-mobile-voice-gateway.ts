// Whether a request came through the HTTPS gateway that a trained-voice test node may stand behind.
// Passing gives no identity and no right: the service still checks session, membership and role.

import type { IncomingMessage } from 'node:http';
import { textOf } from '../../public/common/text.js';
import { isLoopbackAddress } from '../common/http.js';
import { type Environment, readSetting } from '../common/settings.js';
import { secureSignalingTransport } from '../http/trusted-signaling-transport.js';

const METHODS: ReadonlySet<string> = new Set(['GET', 'POST', 'DELETE']);
const HOST_NAME = /^(?=.{4,200}$)[a-z\d.-]*\.[a-z]{2,}$/;
const BEARER = /^Bearer [\w.~-]{40,4096}$/;
/** Headers that could disguise where a request came from or what it asked for. */
const DISGUISES = [
  'forwarded',
  'x-forwarded-protocol',
  'x-original-url',
  'x-rewrite-url',
  'cf-connecting-ip',
];
const PROXY_HEADERS = ['x-forwarded-host', 'x-forwarded-proto', 'x-forwarded-for'];

const hostOf = (header: unknown): string => textOf(header).toLowerCase().replace(/:443$/, '');

export function trustedVESKMobileVoiceGateway(
  request: Pick<IncomingMessage, 'method' | 'headers' | 'rawHeaders' | 'socket'>,
  env: Environment = process.env,
): boolean {
  if (!readSetting('VESK_MOBILE_VOICE_GATEWAY', env) || !readSetting('WOVENT_GATEWAY_MODE', env)) {
    return false;
  }
  const { method = '', headers, rawHeaders, socket } = request;
  if (!socket || !headers || !METHODS.has(method.toUpperCase())) return false;

  const publicHost = readSetting('VESK_GATEWAY_PUBLIC_HOST', env).trim().toLowerCase();
  const hasAny = (names: readonly string[]) => names.some((name) => headers[name] !== undefined);
  // `headers` keeps only the first of several, and a proxy may have gone by another.
  const hostHeaders = rawHeaders.filter(
    (name, at) => at % 2 === 0 && name.toLowerCase() === 'host',
  );
  if (
    !HOST_NAME.test(publicHost) ||
    hostHeaders.length !== 1 ||
    hostOf(headers.host) !== publicHost ||
    hasAny(DISGUISES) ||
    !BEARER.test(headers.authorization ?? '')
  ) {
    return false;
  }

  const { transport } = secureSignalingTransport(request, { env });
  if (transport === 'direct-tls') return !hasAny(PROXY_HEADERS);
  const listsEverybody = readSetting('WOVENT_TRUSTED_TLS_PROXY_IPS', env).includes('0.0.0.0');
  return (
    transport === 'explicitly-allowlisted-https-proxy' &&
    !(listsEverybody && isLoopbackAddress(socket.remoteAddress)) &&
    hostOf(headers['x-forwarded-host']) === publicHost
  );
}
