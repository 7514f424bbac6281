// How fast the operation log is, against the parsing of its own text and against yjs.
import type * as Y from 'yjs';
import {
  itemsByType,
  materialize,
  mergeOperationLogs,
  newOperation,
  type WorkspaceOperation,
} from '../../public/core.js';
import { compareMemory, compareTimes, type Row } from './row.js';
import { SAMPLE_TYPES, sampleLog } from './sample-log.js';
import { applyToDocument, documentItems, documentOf, openDocument } from './yjs-log.js';

export async function* logRows(): AsyncGenerator<Row> {
  const sample = sampleLog();
  const text = JSON.stringify(sample);
  const payloads = sample.map((operation) => JSON.stringify(operation));
  const { state, updates } = documentOf(sample);

  const parse = (): WorkspaceOperation[] => JSON.parse(text) as WorkspaceOperation[];
  const listAll = (log: readonly WorkspaceOperation[]): unknown =>
    SAMPLE_TYPES.map((type) => itemsByType(log, type));
  const listAllOf = (document: Y.Doc): unknown =>
    SAMPLE_TYPES.map((type) => documentItems(document, type));
  const nothing = (): void => {};

  yield {
    title: 'merge and materialise the whole log / JSON.parse of its text',
    ratio: await compareTimes(
      { prepare: parse, run: (log) => materialize(mergeOperationLogs(log)) },
      { prepare: nothing, run: parse },
    ),
    limit: 1.25,
  };

  yield {
    title: '30,000 opened payloads to records / the same in yjs',
    ratio: await compareTimes(
      {
        prepare: nothing,
        run: () => {
          const opened = payloads.map((payload) => JSON.parse(payload) as WorkspaceOperation);
          return listAll(mergeOperationLogs(opened));
        },
      },
      { prepare: nothing, run: () => listAllOf(openDocument(updates)) },
    ),
    limit: 0.3,
  };

  const log = parse();
  const document = openDocument([state]);
  listAll(log);
  const edit = { actor: 'device', entityType: 'task', patch: { title: 'Done' } } as const;
  const nextEntity = (): string => sample[Math.floor(Math.random() * 3000)]?.entityId ?? '';
  yield {
    title: 'one more operation, then one type listed / the same in yjs',
    ratio: await compareTimes(
      {
        prepare: nextEntity,
        run: (entityId) => {
          log.push(newOperation({ ...edit, log, entityId }));
          return itemsByType(log, 'task');
        },
      },
      {
        prepare: nextEntity,
        run: (entityId) => {
          applyToDocument(document, { ...edit, opId: '', clock: 1e6, entityId });
          return documentItems(document, 'task');
        },
      },
      101,
    ),
    limit: 1.5,
  };

  yield {
    title: 'start from the stored text and list 12 types / the same in yjs',
    ratio: await compareTimes(
      { prepare: nothing, run: () => listAll(parse()) },
      { prepare: nothing, run: () => listAllOf(openDocument([state])) },
    ),
    limit: 0.5,
  };

  yield {
    title: 'memory of the open log / the same in yjs',
    ratio: compareMemory(
      () => {
        const log = parse();
        listAll(log);
        return log;
      },
      () => {
        const document = openDocument([state]);
        listAllOf(document);
        return document;
      },
    ),
    limit: 0.75,
  };
}
