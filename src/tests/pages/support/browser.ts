// The browser in which page tests run: the system's own Chromium or Chrome.

import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { type Browser, chromium } from 'playwright-core';

const PROGRAMS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
];
const INSTALLED_ELSEWHERE = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe',
];

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function findBrowser(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const onPath = folders.flatMap((folder) => PROGRAMS.map((program) => join(folder, program)));
  return [...onPath, ...INSTALLED_ELSEWHERE].find(isProgram);
}

/** Installs a browser where that takes no decision of anybody's; elsewhere says what to install. */
export function provideBrowser(): void {
  if (findBrowser()) return;
  const canInstall = process.getuid?.() === 0 && existsSync('/etc/debian_version');
  if (!canInstall) {
    throw new Error('The page tests need Chromium or Chrome: install either and run them again');
  }
  console.log('Installing Chromium …');
  for (const args of [
    ['update'],
    ['install', '-y', '--no-install-recommends', 'chromium', 'fonts-noto-color-emoji'],
  ]) {
    const { status } = spawnSync('apt-get', args, {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
    if (status !== 0) throw new Error(`apt-get ${args[0]} failed`);
  }
  if (!findBrowser()) throw new Error('Chromium was installed but cannot be found');
}

/** Chromium reads only the last such list, so this one stands in for Playwright's own. */
const UNWANTED_FEATURES = [
  // Parts of the browser's own window, which cost more time than the page under test.
  'InitialWebUI WebUIReloadButton WebUIOmniboxPopup WebUIOmniboxAimPopup WebUIOmniboxFullPopup',
  'SpareRendererForSitePerProcess',
  // What talks to other machines.
  'AimEnabled LensOverlay MediaRouter NetworkTimeServiceQuerying OptimizationHints',
  'PreconnectToSearch WebRtcHideLocalIpsWithMdns',
  // What gets in the way of driving a page.
  'AvoidUnnecessaryBeforeUnloadCheckSync DestroyProfileOnBrowserClose HttpsUpgrades PaintHolding',
  'AvoidCorsURLLoaderRestartOnRedirect HttpsFirstBalancedModeAutoEnable ThirdPartyStoragePartitioning',
].flatMap((names) => names.split(' '));

/** The browser starts without its talks to servers of its own. */
function launchOptions(more: readonly string[] = []) {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No Chromium or Chrome found');
  return {
    executablePath,
    args: [
      '--disable-quic',
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      `--disable-features=${UNWANTED_FEATURES.join(',')}`,
      ...more,
    ],
  };
}

export const launchBrowser = async (...more: readonly string[]): Promise<Browser> =>
  chromium.launch(launchOptions(more));

/** A browser on a profile that outlives it. `kill` gives none of its processes time to write. */
export async function launchOnProfile(profile: string) {
  const options = { ...launchOptions(), serviceWorkers: 'block' } as const;
  const context = await chromium.launchPersistentContext(profile, options);
  const session = await context.browser()?.newBrowserCDPSession();
  if (!session) throw new Error('The browser cannot be asked for its processes');
  return {
    context,
    async kill(): Promise<void> {
      const { processInfo } = await session.send('SystemInfo.getProcessInfo');
      const closed = new Promise((resolve) => context.once('close', resolve));
      for (const { id } of processInfo) {
        try {
          process.kill(id, 'SIGKILL');
        } catch {
          // It has ended with its parent.
        }
      }
      await closed;
    },
  };
}
