import type { FeatureOrganization } from '../../../../public/common/feature-organizations.js';
import type { WithLock } from '../../../common/queue-lock.js';
import { refusalsOf } from '../../../common/refusal.js';
import type { AgentExecutor } from '../../../workforce/agent-executor.js';
import type { NodeAuthority } from '../../../workforce/node-authority.js';
import type { UnattendedServices } from '../../../workforce/unattended-work.js';
import type { Worklogs } from '../../../workforce/worklogs.js';
import type { RoomWriter } from '../../../workspace/room-writer.js';
import type { SpecialistEffectHost } from '../../effects/specialist-effect-host.js';
import type { OriginalCognition } from '../../reasoning/original-cognition-bridge.js';
import type { DurableGraph } from '../durable-graph.js';

export interface RunnerServices extends UnattendedServices {
  readonly graph: DurableGraph;
  readonly authority: NodeAuthority;
  readonly executor: Pick<AgentExecutor, 'executeApproved' | 'status'>;
  readonly appendReceipt: Worklogs['appendAutonomousReceipt'];
  /** For calendar drafts. */
  readonly writeToRoom: RoomWriter;
  /** The organization's lock, for peer reviews. */
  readonly withLock: WithLock;
  readonly cognition?: OriginalCognition;
  /** Without it, no step drafts a controlled document. */
  readonly effectHost?: SpecialistEffectHost;
  readonly maker?: FeatureOrganization;
  readonly log?: (line: string) => void;
}

export const runnerRefusal = refusalsOf('TELK_GRAPH_RUNNER');
