import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DOCUMENT_TEMPLATES } from '../../public/documents/wovent-templates.js';
import {
  SCOUTS_FORM_CATEGORIES,
  SCOUTS_FORM_LIBRARY,
  SCOUTS_FORM_SOURCES,
} from '../../public/packs/scouts/scouts-form-library.js';
import {
  CANADIAN_SOURCES,
  FERNWICK_COSMETIC_TEMPLATES,
} from '../../public/packs/soap/fernwick-cosmetics-templates.js';
import {
  AI_DIRECTORY,
  DEPARTMENT_GROUPS,
  TRAINING_AREAS,
} from '../../public/workforce/ai-directory.js';
import { ROLE_TEMPLATES } from '../../public/workforce/ai-role-catalog.js';
import { CANADIAN_LAW_ENTRIES } from '../../public/workforce/ca-law-registry.js';

function assertFrozen(value: unknown, path: string): void {
  if (typeof value !== 'object' || value === null) return;
  assert.ok(Object.isFrozen(value), path);
  for (const [key, inner] of Object.entries(value)) assertFrozen(inner, `${path}.${key}`);
}

test('the tables that everyone shares are frozen all the way down', () => {
  for (const [name, table] of Object.entries({
    AI_DIRECTORY,
    CANADIAN_LAW_ENTRIES,
    CANADIAN_SOURCES,
    DEPARTMENT_GROUPS,
    DOCUMENT_TEMPLATES,
    FERNWICK_COSMETIC_TEMPLATES,
    ROLE_TEMPLATES,
    SCOUTS_FORM_CATEGORIES,
    SCOUTS_FORM_LIBRARY,
    SCOUTS_FORM_SOURCES,
    TRAINING_AREAS,
  })) {
    assertFrozen(table, name);
  }
});
