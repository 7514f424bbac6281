// Whether a live connection reached the node over a transport that nobody on the way can read.

import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import { FORWARDING_HEADERS, isLoopbackAddress } from '../common/http.js';
import { type Environment, readSetting } from '../common/settings.js';

type TransportVerdict =
  | {
      readonly allowed: true;
      readonly transport: 'direct-tls' | 'owner-loopback' | 'explicitly-allowlisted-https-proxy';
    }
  | { readonly allowed: false; readonly transport: 'remote-plaintext-or-untrusted-proxy' };

/** An IPv4 address is the same one when a dual-stack socket reports it as IPv6. */
const plainAddress = (address: string): string => address.trim().replace(/^::ffff:/, '');

/**
 * Judges by the connection itself. What forwarding headers claim counts only when the peer is a
 * proxy that the operator listed.
 */
export function secureSignalingTransport(
  request: Pick<IncomingMessage, 'headers' | 'socket'>,
  { env }: { readonly env?: Environment | undefined } = {},
): TransportVerdict {
  const { headers, socket } = request;
  if ('encrypted' in socket && socket.encrypted === true)
    return { allowed: true, transport: 'direct-tls' };
  const forwarded = FORWARDING_HEADERS.some((name) => headers[name] !== undefined);
  if (isLoopbackAddress(socket.remoteAddress) && !forwarded) {
    return { allowed: true, transport: 'owner-loopback' };
  }
  const peer = plainAddress(socket.remoteAddress ?? '');
  const trusted = readSetting('WOVENT_TRUSTED_TLS_PROXY_IPS', env).split(',').map(plainAddress);
  return readSetting('WOVENT_TRUSTED_TLS_PROXY', env) &&
    headers['x-forwarded-proto'] === 'https' &&
    isIP(peer) !== 0 &&
    trusted.includes(peer)
    ? { allowed: true, transport: 'explicitly-allowlisted-https-proxy' }
    : { allowed: false, transport: 'remote-plaintext-or-untrusted-proxy' };
}
