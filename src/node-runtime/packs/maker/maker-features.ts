import { MAKER_ORGANIZATION } from '../../../public/common/feature-organizations.js';
import type { Features } from '../../workforce/features.js';

/** What the maker's pack adds to its employees' requests. Other installations never load it. */
export async function loadMakerFeatures(): Promise<Features> {
  if (!MAKER_ORGANIZATION.id) return {};
  const { KRT_EMPLOYEE_PLAYBOOKS } = await import(
    '../../../public/packs/maker/krt-employee-playbooks.js'
  );
  return { playbooks: KRT_EMPLOYEE_PLAYBOOKS };
}
