import { CAPABILITY, type MeshJob, type MeshNode, type RegistryDraft } from './registry.js';

const LEAST_RAM_MB = 512;
const LONGEST_SILENCE_MS = 120_000;

const ramOf = ({ telemetry }: MeshNode): number => telemetry?.availableRamMb ?? 0;

/** The named worker, ready or not; for "auto" the ready one with the least to do. */
export function chooseNode(
  { nodes, jobs }: RegistryDraft,
  { organizationId, employeeId, nodeId }: Pick<MeshJob, 'organizationId' | 'employeeId' | 'nodeId'>,
  now: number,
): MeshNode | undefined {
  const eligible = nodes.filter(
    (node) =>
      node.organizationId === organizationId &&
      node.employeeId === employeeId &&
      node.status === 'active' &&
      node.expiresAt > now &&
      node.capabilities.includes(CAPABILITY),
  );
  if (nodeId !== 'auto') return eligible.find(({ id }) => id === nodeId);

  const count = ({ id }: MeshNode, status: MeshJob['status']): number =>
    jobs.filter((job) => job.nodeId === id && job.status === status).length;
  const isReady = (node: MeshNode): boolean =>
    node.telemetry?.modelReady === true &&
    ramOf(node) >= LEAST_RAM_MB &&
    now - Date.parse(node.lastSeenAt ?? '') <= LONGEST_SILENCE_MS &&
    count(node, 'leased') === 0;
  return eligible
    .filter(isReady)
    .sort((a, b) => count(a, 'queued') - count(b, 'queued') || ramOf(b) - ramOf(a))[0];
}
