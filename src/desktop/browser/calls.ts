// Carries the bridge's messages between one window's pages and the program.

import { fieldsOf } from '../../public/common/fields.js';
import { is } from '../../public/common/shapes.js';
import { messageOf, parseJson } from '../../public/common/text.js';
import { BRIDGE_BINDING, DELIVERY, type ToPage } from '../page-bridge.js';
import type { Sender } from '../sender.js';
import type { WindowOptions } from '../windows.js';
import type { Session } from './pipe.js';

const Request = is.object({ id: is.integer(), channel: is.text(), argument: is.anything });
const Wish = is.object({ wish: is.oneOf('window', 'navigation'), address: is.text() });

export interface Frame {
  readonly id: string;
  readonly parentId?: string;
  readonly url: string;
  readonly urlFragment?: string;
  /**
   * The address that could not be loaded, when the frame shows the browser's error page instead.
   */
  readonly unreachableUrl?: string;
}

/**
 * The JavaScript context of one document. A later context may reuse its `id`, but never its
 * `uniqueId`.
 */
interface Context {
  readonly id: number;
  readonly uniqueId: string;
  readonly origin: string;
  readonly auxData: { readonly frameId: string; readonly isDefault: boolean };
}

export const addressOf = ({ url, urlFragment = '' }: Frame): string => url + urlFragment;

/** Returns the function that sends a message to the window's top page. */
export function carryCalls(options: {
  readonly page: Session;
  readonly topFrameId: string;
  readonly answer: (
    channel: string,
    from: Omit<Sender, 'window'>,
    argument: unknown,
  ) => Promise<unknown>;
  readonly onRefused: WindowOptions['onRefused'];
}): (message: ToPage) => void {
  const { page, topFrameId, answer, onRefused } = options;
  const contexts = new Map<number, Context>();
  const addresses = new Map<string, string>();

  page.on('Runtime.executionContextCreated', ({ context }: { context: Context }) => {
    if (context.auxData.isDefault) contexts.set(context.id, context);
  });
  page.on('Runtime.executionContextDestroyed', (gone: { executionContextId: number }) => {
    contexts.delete(gone.executionContextId);
  });
  page.on('Runtime.executionContextsCleared', () => contexts.clear());
  page.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => {
    addresses.set(frame.id, addressOf(frame));
  });
  page.on('Page.navigatedWithinDocument', (step: { frameId: string; url: string }) => {
    addresses.set(step.frameId, step.url);
  });
  page.on('Page.frameDetached', ({ frameId }: { frameId: string }) => addresses.delete(frameId));

  /**
   * Addresses the context by its unique id, so that a document which has replaced it gets nothing.
   */
  const deliver = ({ uniqueId }: Context, message: ToPage): void =>
    page.tell('Runtime.callFunctionOn', {
      functionDeclaration: DELIVERY,
      arguments: [{ value: message }],
      uniqueContextId: uniqueId,
    });

  function describe({ origin, auxData: { frameId } }: Context): Omit<Sender, 'window'> {
    const address = addresses.get(frameId) ?? '';
    return {
      isTopFrame: frameId === topFrameId,
      address: address.startsWith(`${origin}/`) ? address : '',
    };
  }

  page.on(
    'Runtime.bindingCalled',
    (call: { name: string; payload: string; executionContextId: number }) => {
      const message = fieldsOf(parseJson(call.payload));
      if (Wish(message)) return onRefused?.(message.address, message.wish);
      const context = contexts.get(call.executionContextId);
      if (call.name !== BRIDGE_BINDING || !context || !Request(message)) return;
      const { id, channel, argument } = message;
      void answer(channel, describe(context), argument)
        .then(
          (result): ToPage =>
            result instanceof Uint8Array
              ? { id, base64: Buffer.from(result).toString('base64') }
              : { id, result },
          (error: unknown): ToPage => ({ id, error: messageOf(error) }),
        )
        .then((reply) => deliver(context, reply));
    },
  );

  return (message) => {
    const top = [...contexts.values()].findLast(({ auxData }) => auxData.frameId === topFrameId);
    if (top) deliver(top, message);
  };
}
