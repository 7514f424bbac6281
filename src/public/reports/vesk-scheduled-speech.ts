// Picks the scheduled reports that are played aloud by themselves: those that arrive while the page is
// open, each once.

import { textOf } from '../common/text.js';
import type { MaterializedRecord } from '../log/core.js';

export function createScheduledSpeechGate({ openedAt = Date.now(), maxAgeMs = 180_000 } = {}) {
  const handedOut = new Set<string>();

  /** The id of the oldest such report that has not been handed out yet, or null. */
  function take(
    reports: readonly Pick<MaterializedRecord, 'id' | 'values'>[] | null | undefined,
    organizationId: string | undefined,
    userId: string | undefined,
    enabled: boolean,
    now = Date.now(),
  ): string | null {
    if (!enabled || !organizationId || !userId || !reports) return null;
    const [oldest] = reports
      .filter(
        ({ values }) =>
          values.organizationId === organizationId &&
          values.requestedBy === userId &&
          values.scheduled === true &&
          values.schema === 'wovent.org-report.v1',
      )
      .map(({ id, values }) => ({
        id,
        key: `${organizationId}:${userId}:${id}`,
        at: Date.parse(textOf(values.createdAt)),
      }))
      .filter(({ at }) => at >= openedAt && at <= now && now - at <= maxAgeMs)
      .filter(({ key }) => !handedOut.has(key))
      .sort((a, b) => a.at - b.at);
    if (!oldest) return null;
    handedOut.add(oldest.key);
    return oldest.id;
  }

  return { take };
}
