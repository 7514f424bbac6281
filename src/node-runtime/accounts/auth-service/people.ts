// Cleans and checks the names, titles and email addresses that people enter.

import { EMAIL_FORM } from '../../../public/common/identifiers.js';
import { oneLine } from '../../../public/common/text.js';

// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const FORBIDDEN = /[\u0000-\u001f\u007f<>]/;

/** What a request gives as text; a list or an object counts as not given. */
export const givenText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
    ? String(value)
    : '';

/** Whether a text can be shown anywhere: it has neither control characters nor angle brackets. */
export const isPlainText = (text: string): boolean => !FORBIDDEN.test(text);

export const cleanPerson = (value: unknown): string => oneLine(givenText(value));

export const validPerson = (name: string): boolean =>
  name.length >= 2 && name.length <= 90 && isPlainText(name);

export const validTitle = (title: string): boolean => title.length <= 90 && isPlainText(title);

export const cleanEmail = (value: unknown): string => givenText(value).trim().toLowerCase();

export const emailOk = (email: string): boolean => email.length <= 254 && EMAIL_FORM.test(email);

export const firstWord = (name: string): string => name.split(' ', 1)[0] ?? '';
