import type { Page } from 'playwright-core';

/**
 * Ends a page's connections to its databases without telling it, as phones do in the background. A
 * transaction on one of them then throws, or is aborted; new connections work.
 */
export const endConnections = (page: Page, next: 'throws' | 'aborts'): Promise<void> =>
  page.evaluate((ending) => {
    const { open } = IDBFactory.prototype;
    const { transaction: begin } = IDBDatabase.prototype;
    const alive = new WeakSet<IDBDatabase>();
    IDBFactory.prototype.open = function (...call) {
      const request = open.apply(this, call);
      request.addEventListener('success', () => alive.add(request.result));
      return request;
    };
    IDBDatabase.prototype.transaction = function (...call) {
      if (!alive.has(this) && ending === 'throws') {
        throw new DOMException('The database connection is closing', 'InvalidStateError');
      }
      const transaction = begin.apply(this, call);
      if (!alive.has(this)) transaction.commit = transaction.abort;
      return transaction;
    };
  }, next);
