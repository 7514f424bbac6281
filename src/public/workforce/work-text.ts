// What people want to know of a text that an AI employee delivered. The node composes its reviews,
// audits and drafts with a banner, ids and digests, which prove where a text comes from and say nothing
// about the work. Cards, lists and previews show the title and the findings, and fold the rest away.

import { textOf } from '../common/text.js';

export interface WorkText {
  /** The record that the work is about; empty when the text doesn't name it. */
  readonly title: string;
  readonly findings: string;
  /** Whether the node composed it, so that there is more to it than the findings. */
  readonly isComposed: boolean;
}

/** Where the findings of each composed text begin and end. */
const COMPOSED = [
  {
    banner: 'VESK COORDINATED WORK REVIEW — ',
    title: /^Working title: (.+)$/m,
    first: '\nChecklist:\n',
    end: '\nHuman review remains required.',
  },
  {
    banner: 'VESK VERIFIED SPREADSHEET AUDIT — ',
    first: '\nVerified sample: ',
    end: '\nThis audit covers a bounded sample ONLY',
  },
  {
    banner: 'VESK CALENDAR DRAFT CREATED — ',
    first: '\nDate/time: ',
    end: '\nInternal audit is signed;',
  },
  {
    banner: '# CORRA — ',
    title: /^\*\*Source:\*\* (.+)$/m,
    first: '\n## Human decisions / unresolved evidence\n',
    end: '\n**Technical assessment only:**',
  },
] as const;

const HEADING = /^(?:Checklist:|Recommended next steps for the human:|## .*)$/;
const DIGEST = /[\da-f]{64}/;

const checksOf = (text: string, outcome: string, label: string): string => {
  const names = text
    .split('\n')
    .filter((line) => line.startsWith(outcome))
    .map((line) => line.slice(outcome.length));
  return names.length > 0 ? `${label}: ${names.join(' · ')}` : '';
};

export function readWork(delivered: unknown): WorkText {
  const text = textOf(delivered).trim();
  const form = COMPOSED.find(({ banner }) => text.startsWith(banner));
  // A quoted source may hold the same line; the employee's own comes after it.
  const start = form ? text.lastIndexOf(form.first) : -1;
  if (!form || start === -1) {
    return { title: '', findings: text, isComposed: false };
  }
  const end = text.indexOf(form.end, start);
  const found = text.slice(start, end === -1 ? undefined : end);
  const isSaid = (line: string): boolean =>
    line !== '' && !line.startsWith('[') && !HEADING.test(line) && !DIGEST.test(line);
  return {
    title: ('title' in form && form.title.exec(text)?.[1]) || '',
    findings: [
      checksOf(found, '[needs review] ', 'Needs review'),
      checksOf(found, '[source evidence present] ', 'In place'),
      ...found
        .split('\n')
        .filter(isSaid)
        .map((line) => line.replace(/^- /, '• ')),
    ]
      .filter(Boolean)
      .join('\n'),
    isComposed: true,
  };
}

/** How the manager words its own orders; a long title is cut, without its closing quotation mark. */
const ORDER = /^VESK coordinate an internal review of \w+ ("(?:[^"\\]|\\.)*)("?)/;

/** Whether an employee was asked by the manager, in words that say no more than the title and the role. */
export const isManagersOrder = (question: unknown): boolean =>
  textOf(question).startsWith('VESK delegated organizational objective: ');

/** An assignment's title without the words with which the manager gives every order. */
export function orderedWork(assignmentTitle: string): {
  readonly subject: string;
  readonly isReview: boolean;
} {
  const order = assignmentTitle.replace(/^VESK: /, '');
  const [, quoted, close] = ORDER.exec(order) ?? [];
  if (quoted === undefined) return { subject: order, isReview: false };
  const title = quoted.slice(1).replace(/\\(.)/g, '$1');
  return { subject: close ? title : `${title}…`, isReview: true };
}

const DRAFT = 'AI draft: ';

/** Findings as running text, for where they have a line or two. */
export function inOneParagraph({ findings, isComposed }: WorkText): string {
  if (!isComposed) return findings;
  return findings.replace(/\.?\n(?:• )?/g, '. ');
}

/**
 * How a note shows in a list. A draft that an AI employee has left there tells whose it is, its record
 * and its findings; what members have renamed or written themselves stays as it is.
 */
export function notePreview(
  title: string,
  body: string,
  credit: string,
): { readonly title: string; readonly body: string } {
  const work = readWork(body);
  const own = credit || (work.title && DRAFT + work.title);
  return { title: own && title.startsWith(DRAFT) ? own : title, body: inOneParagraph(work) };
}
