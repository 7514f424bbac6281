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
 * Node's functions on domains leave out what can't belong to one, and decode what is percent-encoded. A
 * domain longer than any address would keep them, and with them the whole node, busy for seconds.
 */
const WHOLE_DOMAIN = /(?<=@)[^@/\\?#%:]{1,254}$/;

/**
 * An address in the one form that is the same from every browser. Of "ann@müller.de" Chromium makes
 * "ann@xn--mller-kva.de", and Firefox doesn't.
 */
export const plainEmail = (email: string): string =>
  email.replace(WHOLE_DOMAIN, (domain) => domainToASCII(domain) || domain);

/** An address in every form in which browsers send it. */
export function emailForms(email: string): readonly string[] {
  const plain = plainEmail(email);
  return [email, plain, plain.replace(WHOLE_DOMAIN, (domain) => domainToUnicode(domain))];
}

export const firstWord = (name: string): string => name.split(' ', 1)[0] ?? '';
