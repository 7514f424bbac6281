// The VESK button in the workspace page's header, its small wave, and the dialog in which a member
// speaks or types one request. In a desktop program the button opens the voice window instead.

import { findVeskDesktop, type VeskDesktop } from '../common/desktop-bridge.js';
import { MAKER_ORGANIZATION } from '../common/feature-organizations.js';
import { messageOf } from '../common/text.js';
import { whileDisabled } from '../ui/buttons.js';
import { createDialog, whenClosed } from '../ui/dialogs.js';
import { useStyles } from '../ui/styles.js';
import { announceWorkplace } from './main-window.js';
import { followOrganizationVoice } from './organization-voice.js';
import type { VoiceHudOptions } from './vesk-voice-hud/options.js';
import { readReadiness } from './vesk-voice-hud/speech.js';
import { beginVisit, type Visit } from './vesk-voice-hud/visit.js';
import { mountOriginalVESKWave } from './vesk-wave-host.js';

useStyles('./vesk-voice-hud.css', import.meta.url);

interface VoiceHud {
  open(): void;
  close(): void;
  /** The organization or the account has changed. */
  reset(): void;
}

/**
 * Shows the live wave in the button: that of an active voice window of the same organization or
 * else, in the maker's organization, that of the owner's own voice program.
 */
function mountHeaderWave(button: HTMLElement, { getToken, getWorkspace }: VoiceHudOptions): void {
  const stateOf = followOrganizationVoice();
  const organization = () => (getToken() === '' ? null : getWorkspace());
  const state = () => stateOf(organization()?.id);
  const makerName = MAKER_ORGANIZATION.name.toLowerCase();
  mountOriginalVESKWave(document.getElementById('veskHeaderLiveWave'), {
    mode: () => (state() === 'IDLE' ? 'owner' : 'organization'),
    organizationId: () => getWorkspace()?.id,
    state,
    allowed: () => organization() !== null,
    allowOwner: () => makerName !== '' && organization()?.name.trim().toLowerCase() === makerName,
    onSnapshot: (snapshot) => button.toggleAttribute('data-live', snapshot.microphone_enabled),
  });
}

export function setupVESKVoiceHUD(options: VoiceHudOptions): VoiceHud | undefined {
  const { getToken, getWorkspace, notify } = options;
  const button = document.getElementById('veskAssistantToggle');
  if (!(button instanceof HTMLButtonElement)) return undefined;
  const desktop = findVeskDesktop();
  const dialog = createDialog('woventVeskVoiceDialog');
  let visit: Visit | null = null;

  const showExpanded = (isExpanded: boolean): void => {
    button.ariaExpanded = String(isExpanded);
  };

  function open({ isTrainedPreview = false } = {}): void {
    if (dialog.element.open) return;
    visit ??= beginVisit(options, dialog, { isTrainedPreview });
    dialog.open();
    showExpanded(true);
  }

  function endVisit(): void {
    visit?.end();
    visit = null;
  }

  whenClosed(dialog.element, () => {
    showExpanded(false);
    // Whoever comes back finds the answer that they had been waiting for.
    if (visit?.isAwaiting()) visit.fallSilent();
    else endVisit();
  });

  async function offersTrainedPreview(): Promise<boolean> {
    const workspace = getWorkspace();
    if (!workspace || getToken() === '') return false;
    const readiness = await readReadiness(options, workspace.id).catch(() => null);
    return readiness?.trainedVoiceCandidate === true;
  }

  async function toggleWindow({ toggleHud }: Partial<VeskDesktop>): Promise<void> {
    if (!toggleHud) {
      return notify(
        'Outdated Wovent VESK desktop bridge. Close this older Wovent window and start the current cumulative Windows build.',
        'failure',
      );
    }
    try {
      const hud = await toggleHud({ token: getToken(), organizationId: getWorkspace()?.id ?? '' });
      showExpanded(hud.opened);
      const isDone = hud.opened ? hud.organizationId === getWorkspace()?.id : hud.closed;
      if (!isDone) throw new Error('VESK rejected the current organization');
    } catch (error) {
      notify(`VESK desktop listening HUD unavailable: ${messageOf(error)}`, 'failure');
    }
  }

  function toggleDialog(isTrainedPreview: boolean): void {
    if (dialog.element.open) dialog.close();
    else open({ isTrainedPreview });
  }

  button.addEventListener('click', () => {
    if (!desktop) return toggleDialog(false);
    void whileDisabled(button, async () =>
      (await offersTrainedPreview()) ? toggleDialog(true) : toggleWindow(desktop),
    );
  });
  desktop?.onHudState?.(showExpanded);
  document.addEventListener('wovent:vesk-unified-open', () => open());
  mountHeaderWave(button, options);

  const tellVoiceWindow = announceWorkplace(() => ({
    userId: options.account().user?.id ?? '',
    organizationId: getWorkspace()?.id ?? '',
  }));
  return {
    open: () => open(),
    close: dialog.close,
    reset() {
      if (visit?.follow() === false) {
        dialog.close();
        endVisit();
      }
      tellVoiceWindow();
    },
  };
}
