import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { test } from 'node:test';
import { chooseVoices } from '../../node-runtime/voice/voices.js';

const HOST = 'voice.example.org';
const SETTINGS = {
  VESK_CUSTOM_TTS_QA_ENABLED: '1',
  VESK_MOBILE_VOICE_GATEWAY: '1',
  WOVENT_GATEWAY_MODE: '1',
  VESK_GATEWAY_PUBLIC_HOST: ' Voice.Example.org ',
  WOVENT_TRUSTED_TLS_PROXY: '1',
  WOVENT_TRUSTED_TLS_PROXY_IPS: '127.0.0.1',
};
const UNFORWARDED = { 'x-forwarded-proto': undefined, 'x-forwarded-host': undefined };
const TLS = { remoteAddress: '203.0.113.9', encrypted: true };

interface Change {
  readonly settings?: object;
  readonly headers?: object;
  readonly request?: object;
}

function admits({ settings, headers, request }: Change): boolean {
  return chooseVoices({ ...SETTINGS, ...settings }, () => false).admits({
    method: 'POST',
    socket: { remoteAddress: '127.0.0.1' },
    rawHeaders: ['Host', HOST, 'Via', 'host'],
    headers: {
      host: HOST,
      authorization: `Bearer ${'a'.repeat(40)}`,
      'x-forwarded-proto': 'https',
      'x-forwarded-host': HOST,
      ...headers,
    },
    ...request,
  } as unknown as IncomingMessage);
}

test('a test node admits what came over proven TLS to its public host, and nothing else', () => {
  const admitted: Change[] = [
    {},
    { headers: { host: `${HOST}:443`, 'x-forwarded-host': `${HOST.toUpperCase()}:443` } },
    { headers: UNFORWARDED, request: { socket: TLS } },
  ];
  const refused: Change[] = [
    { settings: { VESK_CUSTOM_TTS_QA_ENABLED: '' } },
    { settings: { VESK_MOBILE_VOICE_GATEWAY: 'true' } },
    { settings: { WOVENT_GATEWAY_MODE: '' } },
    {
      settings: { VESK_GATEWAY_PUBLIC_HOST: 'voice' },
      headers: { host: 'voice', 'x-forwarded-host': 'voice' },
    },
    { settings: { WOVENT_TRUSTED_TLS_PROXY_IPS: '127.0.0.1,0.0.0.0' } },
    { request: { method: 'PUT' } },
    { request: { rawHeaders: ['Host', HOST, 'host', 'other.example.org'] } },
    { request: { socket: { remoteAddress: '203.0.113.9' } } },
    { headers: { host: `${HOST}:8443` } },
    { headers: { 'x-original-url': '/' } },
    { headers: { authorization: `Bearer ${'a'.repeat(39)}` } },
    { headers: { 'x-forwarded-proto': 'http' } },
    { headers: { 'x-forwarded-host': 'other.example.org' } },
    { headers: UNFORWARDED },
    { headers: { ...UNFORWARDED, 'x-forwarded-for': '203.0.113.1' }, request: { socket: TLS } },
  ];
  assert.deepEqual([...admitted, ...refused].filter(admits), admitted);
});
