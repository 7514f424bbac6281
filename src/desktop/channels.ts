// Hands each request from a page to the program's handler for its channel.

import type { Results } from './channel-table.js';
import type { Sender } from './sender.js';

/** The argument is whatever the page sent. What a handler throws reaches the page as its message. */
type Handler<Result> = (sender: Sender, argument: unknown) => Result | Promise<Result>;

export type Channels = ReturnType<typeof createChannels>;

export function createChannels() {
  const handlers = new Map<string, Handler<unknown>>();
  return {
    handle: <Channel extends keyof Results>(channel: Channel, handler: Handler<Results[Channel]>) =>
      void handlers.set(channel, handler),
    async answer(channel: string, sender: Sender, argument?: unknown): Promise<unknown> {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`This program does not serve ${channel}`);
      return handler(sender, argument);
    },
  };
}
