// How fast the operation log is, against the parsing of its own text and against yjs.
import { GCProfiler } from 'node:v8';
import {
  itemsByType,
  materialize,
  mergeOperationLogs,
  newOperation,
  type WorkspaceOperation,
} from '../../public/log/core.js';
import {
  compareBestTimes,
  compareMemory,
  compareTimes,
  type Row,
  type Stopwatch,
  wallClock,
} from './row.js';
import { SAMPLE_TYPES, sampleLog } from './sample-log.js';
import {
  applyToDocument,
  type Document,
  documentItems,
  documentOf,
  openDocument,
} from './yjs-log.js';

const EDITS = 20;

/**
 * Leaves out the collector's pauses. Parsing never gets through a round without one and merging often
 * does, so the best rounds would otherwise compare merging alone with parsing and collecting.
 */
const withoutCollections: Stopwatch = () => {
  const profiler = new GCProfiler();
  profiler.start();
  const stop = wallClock();
  return () => {
    const elapsed = stop();
    const microseconds = profiler.stop().statistics.reduce((sum, { cost }) => sum + cost, 0);
    return elapsed - microseconds / 1000;
  };
};

const listAll = (log: readonly WorkspaceOperation[]): unknown =>
  SAMPLE_TYPES.map((type) => itemsByType(log, type));

const listDocument = (document: Document): unknown =>
  SAMPLE_TYPES.map((type) => documentItems(document, type));

export async function* logRows(): AsyncGenerator<Row> {
  const sample = sampleLog();
  const text = JSON.stringify(sample);
  const payloads = sample.map((operation) => JSON.stringify(operation));
  const { state, updates } = documentOf(sample);

  const parse = (): WorkspaceOperation[] => JSON.parse(text) as WorkspaceOperation[];

  yield {
    title: 'merge and materialise the whole log / JSON.parse of its text',
    ratio: await compareBestTimes(
      { prepare: parse, run: (log) => materialize(mergeOperationLogs(log)) },
      { run: parse },
      withoutCollections,
    ),
    limit: 1.25,
  };

  yield {
    title: '30,000 opened payloads to records / the same in yjs',
    ratio: await compareTimes(
      {
        run: () => {
          const opened = payloads.map((payload) => JSON.parse(payload) as WorkspaceOperation);
          return listAll(mergeOperationLogs(opened));
        },
      },
      { run: () => listDocument(openDocument(updates)) },
    ),
    limit: 0.3,
  };

  const log = parse();
  const document = openDocument([state]);
  const tasks = itemsByType(log, 'task');
  const edit = { actor: 'device', entityType: 'task' } as const;
  /** Runs an edit of one task after another, each followed by a look at all of them. */
  const edits = (run: (entityId: string, title: string) => unknown) => ({
    run: () => tasks.slice(0, EDITS).map(({ id }, index) => run(id, `Edit ${index}`)),
  });
  yield {
    title: 'one more operation, then one type listed / the same in yjs',
    ratio: await compareTimes(
      edits((entityId, title) => {
        log.push(newOperation({ ...edit, log, entityId, patch: { title } }));
        return itemsByType(log, 'task');
      }),
      edits((entityId, title) => {
        const clock = 1e6;
        applyToDocument(document, { ...edit, opId: '', clock, entityId, patch: { title } });
        return documentItems(document, 'task');
      }),
      25,
    ),
    limit: 1.5,
  };

  yield {
    title: 'start from the stored text and list 12 types / the same in yjs',
    ratio: await compareTimes(
      { run: () => listAll(parse()) },
      { run: () => listDocument(openDocument([state])) },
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
        listDocument(document);
        return document;
      },
    ),
    limit: 0.75,
  };
}
