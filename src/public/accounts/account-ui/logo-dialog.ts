// Uploading an organization's logo.

import { isOwnerOrAdmin } from '../../common/roles.js';
import { createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { distinctName } from '../../ui/listed-members.js';
import { html } from '../../ui/markup.js';
import { bearer, readReply, send } from '../../ui/node-calls.js';
import { rememberMember } from '../../ui/same-member.js';
import { LOGO_MAX_BYTES, showableLogo } from './logo-size.js';
import { LOGO_TYPES, type Logos } from './logos.js';
import type { Session } from './session.js';

const TYPES_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
]);

/**
 * The media type of a chosen file. Some systems don't tell the browser, so the file's extension
 * decides then.
 */
const logoTypeOf = ({ name, type }: Pick<File, 'name' | 'type'>): string =>
  type || (TYPES_BY_EXTENSION.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? '');

const CONTENT = html`<p class="muted">
    Upload your organization's PNG, JPEG or WebP logo (maximum 2 MB). It appears beside the
    organization name, on the switcher and as this organization's active favicon. Only your
    organization can view it.
  </p>
  <form class="stack">
    <input
      type="file"
      accept="image/png,image/jpeg,image/webp,.png,.jpg,.jpeg,.webp"
      aria-label="Organization logo file"
      required
    />
    <div class="actions">
      <button type="button" class="quiet" data-dialog-action="close">Close</button>
      <button class="primary">Upload logo</button>
      <p class="message" role="status"></p>
    </div>
  </form>`;

/** Makes the function that opens the upload dialog; `saved` runs once a logo is in use. */
export function createLogoDialog(session: Session, logos: Logos, saved: () => void): () => void {
  const dialog = createDialog('logoDialog', { emptiesOnClose: true });

  return () => {
    const organization = session.active();
    if (!organization || !isOwnerOrAdmin(organization.role)) return;
    const name = distinctName(organization, session.organizations);
    dialog.fill(`${name} · Organization logo`, CONTENT);
    const form = dialog.part('form', HTMLFormElement);
    const chooser = dialog.part('input', HTMLInputElement);
    const say = lineWriter(dialog.part('[role="status"]', HTMLElement));
    const isSameMember = rememberMember({ workspace: session.active, account: () => session });

    onSubmit(form, say, async () => {
      const file = chooser.files?.[0];
      const type = file ? logoTypeOf(file) : '';
      if (!file || !LOGO_TYPES.has(type) || file.size === 0 || file.size > LOGO_MAX_BYTES) {
        throw new Error(
          'Upload a PNG, JPEG or WebP logo up to 2 MB. SVG and HEIC must be converted to PNG first.',
        );
      }
      say('Saving organization branding…');
      const logo = await showableLogo(file, type);
      if (!isSameMember()) throw new Error('Organization changed; upload refused');
      const response = await send(`/api/orgs/${organization.id}/logo`, {
        method: 'POST',
        headers: { ...bearer(session.token), 'content-type': logo.type },
        body: logo,
      });
      await readReply(response, 'Organization branding rejected');
      await logos.fetchOrgLogo(organization.id, true);
      saved();
      // The dialog may have been closed and opened again for another organization.
      if (form.isConnected) dialog.close();
    });
    dialog.open();
  };
}
