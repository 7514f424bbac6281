// What members were writing when their page ended. A phone's system ends hidden pages without asking
// anybody, so what is typed is also kept in local storage until it has been saved or given up. Only the
// member who wrote a draft ever gets to see it again.

import { fieldsOf, textOrEmpty } from '../common/fields.js';
import { is } from '../common/shapes.js';

/** The texts of a form's fields, by the fields' names. */
export type Texts = Readonly<Record<string, string>>;

/** Whose a draft is, and what it belongs to. */
export interface DraftPlace {
  readonly userId: string;
  readonly organizationId: string;
  /** The kind of dialog and what it was opened for, such as "item/note/<id>". */
  readonly about: string;
}

type Writer = Pick<DraftPlace, 'userId' | 'organizationId'>;

let findWriter: () => Writer | undefined = () => undefined;

/** From now on, every dialog with a long text keeps its drafts for whoever is at work then. */
export function keepDraftsFor(find: () => Writer | undefined): void {
  findWriter = find;
}

/** Where a dialog keeps its draft that has no place of its own. */
export function placeOfDialog(id: string, title: string): DraftPlace | undefined {
  const writer = findWriter();
  return writer && { ...writer, about: `dialog/${id}/${title}` };
}

export interface Draft {
  /** The fields in which something was typed. */
  readonly typed: Texts;
  /** What was stored for these fields when the typing began. */
  readonly before: Texts;
}

export interface KeptDraft extends DraftPlace, Draft {
  /** See `createKeeper`. */
  readonly recordId: string;
  readonly keptAt: number;
}

/** Writes the draft of one open dialog. */
export type DraftKeeper = ReturnType<typeof openDraft>;

const PREFIX = 'wovent-draft-v1/';
/** Each window holds a lock of its own name. It ends with the window, whose drafts are then free. */
const OWN_NAME = `${PREFIX}${crypto.randomUUID()}`;

/** The drafts that no open dialog is writing, by their keys in the storage. */
const free = new Map<string, KeptDraft>();
let count = 0;

const textsOf = (value: unknown): Texts =>
  Object.fromEntries(
    Object.entries(fieldsOf(value)).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    ),
  );

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function readDraft(text: string): KeptDraft {
  const { userId, organizationId, about, typed, before, recordId, keptAt } = fieldsOf(parse(text));
  return {
    userId: textOrEmpty(userId),
    organizationId: textOrEmpty(organizationId),
    about: textOrEmpty(about),
    typed: textsOf(typed),
    before: textsOf(before),
    recordId: textOrEmpty(recordId),
    keptAt: is.number()(keptAt) ? keptAt : 0,
  };
}

async function readFreeDrafts(): Promise<void> {
  // Held until the window ends.
  void navigator.locks.request(OWN_NAME, () => new Promise(() => undefined));
  const { held = [] } = await navigator.locks.query();
  const windows = new Set(held.map(({ name = '' }) => name));
  for (const key of Object.keys(localStorage)) {
    const name = key.slice(0, OWN_NAME.length);
    if (!key.startsWith(PREFIX) || name === OWN_NAME || windows.has(name)) continue;
    free.set(key, readDraft(localStorage.getItem(key) ?? ''));
  }
}

let finding: Promise<void> | undefined;

/** Completes when the drafts of ended windows are known. Without them the page works as well. */
export const findDrafts = (): Promise<void> =>
  (finding ??= readFreeDrafts().catch(() => undefined));

/** The last free draft that passes the test. */
function findLatest(passes: (draft: KeptDraft) => boolean) {
  // Another window may have taken up what an ended one left.
  const isStillFree = (key: string): boolean =>
    key.startsWith(OWN_NAME) || localStorage.getItem(key) !== null;
  const [latest] = [...free]
    .filter(([key, draft]) => passes(draft) && isStillFree(key))
    .sort(([, one], [, other]) => other.keptAt - one.keptAt);
  return latest;
}

/** What the member's latest free draft in an organization is about. */
export const latestDraft = (userId: string, organizationId: string): string | undefined =>
  findLatest((draft) => draft.userId === userId && draft.organizationId === organizationId)?.[1]
    .about;

/** Removes the free drafts of what has been saved. */
export function dropSavedDrafts(isSaved: (draft: KeptDraft) => boolean): void {
  for (const [key, draft] of free) {
    if (!isSaved(draft)) continue;
    free.delete(key);
    localStorage.removeItem(key);
  }
}

function createKeeper({ userId, organizationId, about }: DraftPlace, recordId: string) {
  // Also so that no other window takes this draft for free.
  void findDrafts();
  const key = `${OWN_NAME}/${(count += 1)}`;
  let kept: KeptDraft | undefined;

  /** It was saved or given up. */
  function drop(): void {
    kept = undefined;
    free.delete(key);
    localStorage.removeItem(key);
  }

  /** Replaces the draft; one without a typed field is removed. */
  function keep({ typed, before }: Draft): void {
    if (Object.keys(typed).length === 0) {
      drop();
      return;
    }
    kept = { userId, organizationId, about, typed, before, recordId, keptAt: Date.now() };
    try {
      localStorage.setItem(key, JSON.stringify(kept));
    } catch {
      // In a full storage, or in a private window without any, the text lasts as long as the page.
    }
  }

  return {
    /**
     * The id for the record that is made of the draft. A browser that is killed within a minute may keep the
     * draft of what was saved. Whoever saves it again then writes the same record, and not a second one.
     */
    recordId,
    keep,
    drop,
    /** Leaves it to the next dialog that opens for the same place. */
    release(): void {
      if (kept) free.set(key, kept);
    },
  };
}

/** Begins the draft of a dialog that has just opened, and hands it the free one of the same place. */
export function openDraft(place: DraftPlace) {
  const { userId, organizationId, about } = place;
  const [foundKey, found] =
    findLatest(
      (draft) =>
        draft.userId === userId && draft.organizationId === organizationId && draft.about === about,
    ) ?? [];
  const keeper = createKeeper(place, found?.recordId || crypto.randomUUID());
  if (foundKey !== undefined && found) {
    free.delete(foundKey);
    localStorage.removeItem(foundKey);
    keeper.keep(found);
  }
  return {
    /** What the place's last dialog had left. */
    found,
    ...keeper,
  };
}

/**
 * Keeps a text that isn't in a dialog's field, beside any other of its place. The next page finds it when this
 * one has ended, and the next dialog of this page once it is released.
 */
export function keepAside(place: DraftPlace, draft: Draft): Pick<DraftKeeper, 'drop' | 'release'> {
  const keeper = createKeeper(place, crypto.randomUUID());
  keeper.keep(draft);
  return keeper;
}
