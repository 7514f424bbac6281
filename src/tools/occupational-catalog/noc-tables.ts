import type { Classification } from '../../public/workforce/role-knowledge.js';
import { grouped, type Tables } from './tables.js';

const UNIT_GROUP_LEVEL = '5';

/**
 * The heading of the code column names the release, so the table of any other release is not
 * accepted.
 */
const COLUMNS = [
  'Level',
  'Code - NOC 2021 V1.0',
  'Class title',
  'Element Type Label English',
  'Element Description English',
] as const;

const CLASSIFICATION: Classification = {
  version: '2021 v1.0',
  label: 'NOC 2021 v1.0',
  url: 'https://www.statcan.gc.ca/en/subjects/standard/noc/2021/indexV1',
  attribution: 'NOC 2021 v1.0 (Statistics Canada / ESDC), Statistics Canada Open Licence',
};

/** A line such as "… perform some or all of the following duties:" heads the duties and is none. */
const isHeading = (line: string): boolean => line.endsWith(':');

/** Null without the table of elements. */
export function readNoc(tables: Tables) {
  const name = tables.names.find((file) => /elements.*\.csv$/i.test(file));
  if (name === undefined) return null;
  const rows = tables
    .rows(name, COLUMNS)
    .filter(([level]) => level === UNIT_GROUP_LEVEL)
    // A spreadsheet program may have dropped a code's leading zeros.
    .map(([, code, title, type, text]) => ({ code: code.padStart(5, '0'), title, type, text }));
  const elements = (wanted: string) =>
    grouped(
      rows
        .filter(({ type, text }) => type === wanted && text !== '' && !isHeading(text))
        .map(({ code, text }) => [code, text]),
    );
  const duties = elements('Main duties');
  const requirements = elements('Employment requirements');
  const examples = elements('All examples');
  const titles = new Map(rows.map(({ code, title }) => [code, title]));
  return {
    classification: CLASSIFICATION,
    occupations: Array.from(titles, ([code, title]) => ({
      code,
      title,
      otherTitles: examples(code),
      url: `https://noc.esdc.gc.ca/Structure/NOCProfile?code=${code}&version=2021.0`,
      duties: duties(code),
      requirements: requirements(code),
    })),
  };
}
