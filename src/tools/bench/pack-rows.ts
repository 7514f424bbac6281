// The maker's corpus and legal catalog, against the reading that neither can do without.

import { randomBytes, randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { createFile } from '../../node-runtime/common/files.js';
import { rankCorpus } from '../../node-runtime/packs/maker/krt-company-knowledge/corpus.js';
import { createCatalogReader } from '../../node-runtime/packs/maker/krt-legal-templates/catalog.js';
import { compareTimes, type Row } from './row.js';

const WORDS =
  `Board approval retention schedule supplier contract privacy notice incident response release
  licence budget travel expense security review backup policy employee handbook officer minutes
  shall within days after each the of and to in for by any written annual`.split(/\s+/);

/** The same text for the same number, and another for the next. */
const sampleText = (seed: number, words: number): string =>
  Array.from(
    { length: words },
    (_, place) => WORDS[Math.floor(Math.abs(Math.sin(seed * 1009 + place)) * 1e6) % WORDS.length],
  ).join(' ');

async function corpusRow(folder: string): Promise<Row> {
  const organizationId = randomUUID();
  const lines = Array.from({ length: 20_000 }, (_, number) => {
    const content = sampleText(number, 200);
    return JSON.stringify({
      schema: 'wovent.krt.owner-reference.v1',
      organizationId,
      scope: 'Wovent:Stavenor:VESK-only',
      reviewState: 'owner-authorized-reference',
      documentStatus: 'source-reference-not-legally-verified',
      title: sampleText(-number, 4),
      content,
      contentSha256: sha256Hex(content),
      source: `documents/${number >> 3}.md`,
      sourceSha256: sha256Hex(String(number >> 3)),
    });
  });
  const path = join(folder, 'corpus.jsonl');
  await createFile(path, lines.join('\n'));
  const question = 'What is our retention schedule for a supplier contract?';
  const ratio = await compareTimes(
    { prepare: () => null, run: () => rankCorpus(path, organizationId, question) },
    {
      prepare: () => null,
      async run() {
        for await (const line of createInterface(createReadStream(path))) JSON.parse(line);
      },
    },
    7,
  );
  return { title: 'retrieval over 20,000 entries / reading and parsing them', ratio, limit: 2.2 };
}

async function catalogRow(folder: string): Promise<Row> {
  for (let number = 0; number < 100; number += 1) {
    await createFile(join(folder, `${number}.md`), randomBytes(500_000).toString('hex'));
  }
  let clock = 0;
  const alwaysStale = (): number => (clock += 3_600_000);
  const newReader = () => createCatalogReader({ label: 'Archive', folder }, [], alwaysStale);
  const warm = newReader();
  await warm();
  const ratio = await compareTimes(
    { prepare: () => warm, run: (read) => read() },
    { prepare: newReader, run: (read) => read() },
    5,
  );
  return {
    title: 'legal catalog of 100 unchanged files of 1 MB / its first build',
    ratio,
    limit: 0.25,
  };
}

export async function* packRows(folder: string): AsyncIterable<Row> {
  yield await corpusRow(folder);
  yield await catalogRow(join(folder, 'legal'));
}
