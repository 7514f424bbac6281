import type { Classification } from '../../public/workforce/role-knowledge.js';
import { grouped, type Tables } from './tables.js';

const CODE = 'O*NET-SOC Code';
const MOST_KNOWLEDGE_AREAS = 10;

/** The tables do not say which release they are; the note that comes with them does. */
function classificationOf(tables: Tables): Classification {
  const release = /O\*NET\D{0,30}(\d+\.\d+)/.exec(tables.text('Read Me.txt'))?.[1];
  const label = `O*NET ${release ?? '(release not stated)'}`;
  return {
    version: release ?? 'not stated',
    label,
    url: 'https://www.onetcenter.org/database.html',
    attribution: `${label} Database (USDOL/ETA), CC BY 4.0`,
  };
}

/** Each occupation's areas of knowledge, the most important first. */
const knowledgeAreas = (tables: Tables) =>
  grouped(
    tables
      .rows('Knowledge.txt', [CODE, 'Element Name', 'Scale ID', 'Data Value'])
      .filter(([, , scale]) => scale === 'IM')
      .sort((a, b) => Number(b[3]) - Number(a[3]))
      .map(([code, area]) => [code, area]),
  );

/** Null without the table of occupations; each of the others adds what it has. */
export function readOnet(tables: Tables) {
  const listed = tables.rows('Occupation Data.txt', [CODE, 'Title', 'Description']);
  if (listed.length === 0) return null;
  const tasks = grouped(tables.rows('Task Statements.txt', [CODE, 'Task']));
  const otherTitles = grouped(tables.rows('Alternate Titles.txt', [CODE, 'Alternate Title']));
  const knowledge = knowledgeAreas(tables);
  return {
    classification: classificationOf(tables),
    occupations: listed.map(([code, title, description]) => ({
      code,
      title,
      otherTitles: otherTitles(code),
      url: `https://www.onetonline.org/link/summary/${code}`,
      description,
      duties: tasks(code),
      knowledge: knowledge(code).slice(0, MOST_KNOWLEDGE_AREAS),
    })),
  };
}
