// What VESK says aloud, and the HUD that shows it.

import {
  createAssistantVoice,
  createAssistantVoiceRoutes,
} from '../node-runtime/voice/assistant-voice.js';
import {
  createReportVoiceRoutes,
  createReportVoiceService,
} from '../node-runtime/voice/report-voice.js';
import {
  createVESKHUDRoutes,
  createVESKHUDService,
} from '../node-runtime/voice/vesk-hud-service.js';
import {
  createVESKManagerVoice,
  createVESKManagerVoiceRoutes,
} from '../node-runtime/voice/vesk-manager-voice.js';
import {
  createVESKCoordinationRoutes,
  createVESKUnifiedProviderVoice,
} from '../node-runtime/voice/vesk-unified-provider-voice.js';
import { chooseVoices } from '../node-runtime/voice/voices.js';
import type { Core } from './core.js';
import type { Engine } from './engine.js';
import type { Journals } from './journals.js';
import type { Management } from './management.js';

export function assembleVoice(
  { environment, ownerLocal, accounts, loadOrganization, writeToRoom }: Core,
  { authority }: Journals,
  { bridge }: Engine,
  { manager }: Management,
) {
  const voices = chooseVoices(environment, ownerLocal.localOwnerRequest);
  const shared = { authorize: accounts.authorizeAIManager, authority, loadOrganization };
  const reportVoice = createReportVoiceService({ ...shared, voice: voices.reports });
  const assistantVoice = createAssistantVoice({ ...shared, voice: voices.answers });
  const hud = createVESKHUDService({ ...shared, writeToRoom, environment });
  const managerVoice = createVESKManagerVoice({ ...shared, manager, voice: voices.manager });
  const providerVoice = createVESKUnifiedProviderVoice({
    ...shared,
    bridge,
    voice: voices.coordination,
  });

  return {
    routes: {
      coordination: createVESKCoordinationRoutes(providerVoice, voices.admits),
      hud: createVESKHUDRoutes(hud),
      assistant: createAssistantVoiceRoutes(assistantVoice, voices.admits),
      reports: createReportVoiceRoutes(reportVoice),
      manager: createVESKManagerVoiceRoutes(managerVoice),
    },
    close: voices.close,
  };
}
