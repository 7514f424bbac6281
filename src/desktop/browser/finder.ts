// Finds the machine's own Edge, Chrome or Chromium.

import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import { type Environment, readSetting } from '../../node-runtime/common/settings.js';

const PROGRAMS = [
  'microsoft-edge',
  'microsoft-edge-stable',
  'google-chrome',
  'google-chrome-stable',
  'chromium',
  'chromium-browser',
  'chrome',
];
const MAC_APPLICATIONS = ['Microsoft Edge', 'Google Chrome', 'Chromium'];
const WINDOWS_PROGRAMS = [
  'Microsoft/Edge/Application/msedge.exe',
  'Google/Chrome/Application/chrome.exe',
  'Chromium/Application/chrome.exe',
];

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

const inEach = (folders: readonly (string | undefined)[], names: readonly string[]): string[] =>
  names.flatMap((name) => folders.flatMap((folder) => (folder ? join(folder, name) : [])));

function candidates(environment: Environment, platform: NodeJS.Platform): readonly string[] {
  const searchPath = (environment.PATH ?? '').split(delimiter);
  const chosen = readSetting('WOVENT_BROWSER', environment);
  if (chosen) {
    return basename(chosen) === chosen ? inEach(searchPath, [chosen, `${chosen}.exe`]) : [chosen];
  }
  if (platform === 'win32') {
    const { PROGRAMFILES, LOCALAPPDATA } = environment;
    return inEach([environment['PROGRAMFILES(X86)'], PROGRAMFILES, LOCALAPPDATA], WINDOWS_PROGRAMS);
  }
  const applications = ['/Applications', join(environment.HOME || homedir(), 'Applications')];
  const bundles = MAC_APPLICATIONS.map((name) => `${name}.app/Contents/MacOS/${name}`);
  return [
    ...(platform === 'darwin' ? inEach(applications, bundles) : []),
    ...inEach(searchPath, PROGRAMS),
  ];
}

/**
 * The browser that `WOVENT_BROWSER` names. Only when that is unset, the first one that is
 * installed.
 */
export const findBrowser = (
  environment: Environment = process.env,
  platform = process.platform,
): string | undefined => candidates(environment, platform).find(isProgram);
