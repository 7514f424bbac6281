// A read-only catalog of the maker's legal archive and policy binders, for its owners and admins on
// the node's own machine. Nothing here changes, copies or approves a file.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type FeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import type { AuthService } from '../../accounts/auth-service.js';
import { sha256HexInSteps } from '../../common/digests.js';
import { PRIVATE_HEADERS } from '../../common/http.js';
import { refusal } from '../../common/refusal.js';
import { type Environment, readSetting } from '../../common/settings.js';
import { guard, type Route, route } from '../../http/route.js';
import { createCatalogReader } from './krt-legal-templates/catalog.js';
import { bodyOf, type LegalFolder } from './krt-legal-templates/entry.js';

const BINDERS = [
  ['KRT Company Policy Binder', 'Company_Policy_Binder'],
  ['KRT Corporate Governance Binder', 'Corporate_Records_Governance_Binder'],
  ['KRT Information Security Register', 'Information_Security_Cybersecurity_Register'],
  ['KRT New Hire Orientation', 'New_Hire_Orientation'],
  ['KRT Corporate Manuals', 'Manuals'],
] as const;

const bindersIn = (corporateRoot: string): LegalFolder[] =>
  BINDERS.map(([label, name]) => ({ label, folder: corporateRoot && join(corporateRoot, name) }));

export function createKRTLegalTemplateLibrary(options: {
  readonly principal: AuthService['authorizePrivateVault'];
  /**
   * An archive to use in place of the one in the settings, whose binders are then left out as well.
   */
  readonly root?: string;
  readonly additionalRoots?: readonly LegalFolder[];
  readonly environment?: Environment;
  readonly maker?: FeatureOrganization;
  readonly now?: () => number;
}): { readonly routes: readonly Route[] } {
  const { principal, root, environment, maker = MAKER_ORGANIZATION, now } = options;
  const {
    additionalRoots = root ? [] : bindersIn(readSetting('KRT_CORPORATE_ROOT', environment)),
  } = options;
  const folder = root ?? readSetting('KRT_LEGAL_ROOT', environment);
  const archive = { label: 'Historical legal documents', folder };
  const readCatalog = createCatalogReader(archive, additionalRoots, now);

  /** Reads a listed file and refuses it when it no longer has the digest that the catalog gives. */
  async function readSource(id: string) {
    const listed = (await readCatalog()).files.get(id);
    if (!listed) throw refusal(404, 'Unknown corporate legal document');
    const bytes = await readFile(listed.path);
    if ((await sha256HexInSteps(bytes)) !== listed.entry.sha256) {
      throw refusal(409, 'Template changed since catalog refresh; reload and review');
    }
    return { entry: listed.entry, bytes };
  }

  const readOnly = {
    methods: ['GET'],
    otherMethods: { refuse: 'Read-only legal template source' },
    private: true,
    guards: [
      guard.ownerLocal('Owner-local corporate source catalog only'),
      guard.check(({ ids }) => {
        if (readSetting('WOVENT_GATEWAY_MODE', environment) || ids.organizationId !== maker.id) {
          const message =
            'Corporate legal sources are available only to the KRT local organization';
          throw refusal(403, message);
        }
      }),
      guard.principal(({ request }) => principal(request, maker.id)),
      guard.administrator('KRT corporate source documents require owner or admin access'),
    ],
  } as const;

  const catalogRoute = route({
    ...readOnly,
    path: '/api/orgs/{organizationId}/legal-templates',
    async serve() {
      const { entries, skipped } = await readCatalog();
      return {
        schema: 'wovent.krt.legal-source-catalog.v2',
        orgId: maker.id,
        source: 'KRT local historical legal archive and corporate policy binders',
        readOnly: true,
        ownerReviewRequired: true,
        sourceCount: entries.length,
        skippedCount: skipped.length,
        categories: [...new Set(entries.map(({ category }) => category))],
        entries,
      };
    },
  });

  const sourceRoute = route({
    ...readOnly,
    path: '/api/orgs/{organizationId}/legal-templates/{sourceId:digest}',
    async serve({ ids, url, response }) {
      const { entry, bytes } = await readSource(ids.sourceId);
      if (url.searchParams.get('download') === '1') {
        response.writeHead(200, {
          'content-type': entry.mime,
          'content-length': bytes.length,
          'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(entry.filename)}`,
          ...PRIVATE_HEADERS,
        });
        return response.end(bytes);
      }
      return {
        schema: 'wovent.krt.legal-source.v2',
        orgId: maker.id,
        ...entry,
        body: bodyOf(entry.mime, bytes),
        downloadAvailable: true,
        readOnly: true,
      };
    },
  });

  return { routes: [catalogRoute, sourceRoute] };
}
