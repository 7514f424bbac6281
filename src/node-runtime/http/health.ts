import type { KeyObject } from 'node:crypto';
import { isKeyText } from '../../public/common/identifiers.js';
import {
  BUILD_HEADER,
  FOLDER_HEADER,
  folderDigest,
  programFolders,
  SHELL_NAME,
} from '../common/desktop-folders.js';
import { buildDigest } from '../common/installation.js';
import { NODE_PROTOCOL } from '../common/listeners.js';
import { CHALLENGE_HEADER, PROOF_HEADER, proveNode } from '../common/node-proof.js';
import type { Environment } from '../common/settings.js';
import { type Route, route } from './route.js';

/** The desktop programs check this reply before they use a node that is already running. */
const HEALTH = {
  ok: true,
  protocol: NODE_PROTOCOL,
  features: {
    veskHudStandalone: true,
    signedVESKVoice: true,
    organizationReporting: true,
    mesh: true,
    universalAIBridge: true,
    veskUnifiedProviderVoice: true,
  },
};

export function createHealthRoute(
  root: string,
  environment: Environment,
  identity: () => Promise<{ readonly privateKey: KeyObject }>,
): Route {
  const digest = folderDigest(root);
  const isDesktopFolder = digest === folderDigest(programFolders(SHELL_NAME, environment).dataRoot);
  const headers = {
    [BUILD_HEADER]: buildDigest(),
    ...(isDesktopFolder && { [FOLDER_HEADER]: digest }),
  };
  return route({
    path: '/api/health',
    methods: 'any',
    otherMethods: 'pass',
    guards: [],
    async serve({ request, response }) {
      for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
      const challenge = request.headers[CHALLENGE_HEADER];
      if (isDesktopFolder && isKeyText(challenge)) {
        const { privateKey } = await identity();
        const port = request.socket.localPort ?? 0;
        response.setHeader(PROOF_HEADER, proveNode(privateKey, port, challenge));
      }
      return HEALTH;
    },
  });
}
