import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { whatsappDraftURL } from '../../../public/accounts/whatsapp-compose.js';
import { launchBrowser } from '../support/browser.js';
import { openFrame, servePageFiles } from '../support/page-files.js';

const BAD_MESSAGE = 'Enter a message of 1–1200 readable characters';
const BAD_PHONE = 'Optional WhatsApp recipient must be an international phone number, 7–15 digits';

const browser = await launchBrowser();
const files = await servePageFiles();
after(async () => {
  await browser.close();
  await files.stop();
});

test('a draft address holds the cleaned recipient and the whole message', () => {
  const address = (phone: string | undefined, message: string) => {
    const { pathname, searchParams } = new URL(whatsappDraftURL({ phone, message }));
    return [pathname, searchParams.get('text')];
  };
  assert.deepEqual(address('+1 (555) 123-4567', ' a&b=c\n\té 🚣 '), [
    '/15551234567',
    'a&b=c\n\té 🚣',
  ]);
  assert.deepEqual(address('+49 (0)171 2345678', 'Hi'), ['/491712345678', 'Hi']);
  assert.deepEqual(address(undefined, `  ${'x'.repeat(1200)}  `), ['/', 'x'.repeat(1200)]);

  for (const [phone, message, refusal] of [
    ['', ' \n ', BAD_MESSAGE],
    ['', 'x'.repeat(1201), BAD_MESSAGE],
    ['', 'a\0b', BAD_MESSAGE],
    ['', 'a\u001bb', BAD_MESSAGE],
    ['', 'half \ud83d', BAD_MESSAGE],
    ['0555123456', 'Hi', BAD_PHONE],
    ['(0)171 2345678', 'Hi', BAD_PHONE],
    ['123456', 'Hi', BAD_PHONE],
    ['1234567890123456', 'Hi', BAD_PHONE],
    ['１２３４５６７８', 'Hi', BAD_PHONE],
    ['555/../1234', 'Hi', BAD_PHONE],
  ] as const) {
    assert.throws(() => whatsappDraftURL({ phone, message }), { message: refusal });
  }
});

test('the dialog hands a draft over, or says what is wrong and keeps the input', async () => {
  const page = await browser.newPage();
  await openFrame(page, files.address);
  await page.evaluate(async () => {
    const seen: unknown[] = [];
    window.open = (...request) => {
      seen.push(request);
      return null;
    };
    const address = '/accounts/whatsapp-compose.js';
    const { setupWhatsAppComposer } = await import(address);
    let name = '<b>Rowers</b>';
    setupWhatsAppComposer({
      workspace: () => (name ? { name } : null),
      notify: (message: string) => seen.push(message),
    });
    Object.assign(globalThis, { seen, signOut: () => (name = '') });
  });
  const button = page.getByRole('button', { name: 'Compose in WhatsApp' });
  const phone = page.getByLabel('Recipient phone (optional, with country code)');
  const message = page.getByLabel('Message');
  const dialog = page.getByRole('dialog', { name: 'WhatsApp · <b>Rowers</b>' });

  await button.click();
  assert.equal(await message.inputValue(), '<b>Rowers</b> — message from the team:\n');
  await phone.fill('12');
  await message.fill('See you at the dock');
  await page.getByRole('button', { name: 'Open in WhatsApp for review' }).click();
  assert.equal(await dialog.getByRole('alert').textContent(), BAD_PHONE);
  assert.equal(await message.inputValue(), 'See you at the dock');
  await phone.fill('+1 555 123 4567');
  await page.getByRole('button', { name: 'Open in WhatsApp for review' }).click();
  assert.equal(await dialog.count(), 0);
  const address = whatsappDraftURL({ phone: '15551234567', message: 'See you at the dock' });
  assert.deepEqual(await page.evaluate('seen'), [
    [address, '_blank', 'noopener,noreferrer'],
    'WhatsApp draft requested. Review and send the message in WhatsApp.',
  ]);

  await page.evaluate('signOut()');
  await button.click();
  assert.ok(await page.getByRole('heading', { name: 'WhatsApp · Wovent' }).isVisible());
  assert.deepEqual(
    [await phone.inputValue(), await message.inputValue()],
    ['', 'Wovent — message from the team:\n'],
  );
});
