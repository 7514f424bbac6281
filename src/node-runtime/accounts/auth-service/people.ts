// Cleans and checks the names, titles and email addresses that people enter.

import { domainToASCII, domainToUnicode } from 'node:url';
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

/**
 * An address in every form in which browsers send it, as given first. Of "ann@müller.de" Chromium makes
 * "ann@xn--mller-kva.de", and Firefox doesn't.
 */
export function emailForms(email: string): readonly string[] {
  const domainAt = email.lastIndexOf('@') + 1;
  const [name, domain] = [email.slice(0, domainAt), email.slice(domainAt)];
  return [...new Set([email, name + domainToASCII(domain), name + domainToUnicode(domain)])];
}

export const firstWord = (name: string): string => name.split(' ', 1)[0] ?? '';
