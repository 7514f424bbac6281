import { join, resolve } from 'node:path';
import { INSTALLATION_ROOT } from './installation.js';
import { type Environment, readSetting } from './settings.js';

export const MANIFEST_NAME = 'installed.json';

/** Where `npm run setup` keeps an engine: its packages, its model and the manifest naming both. */
export const engineFolder = (engine: string, environment?: Environment): string =>
  resolve(
    readSetting('WOVENT_ENGINES_DIR', environment) || join(INSTALLATION_ROOT, '..', 'engines'),
    engine,
  );

/** An engine counts as installed once this file is there; the setup writes it last. */
export const engineManifest = (engine: string, environment?: Environment): string =>
  join(engineFolder(engine, environment), MANIFEST_NAME);
