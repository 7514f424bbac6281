// The node runs this module too.

// The directory from which organizations hire their AI employees: 516 role profiles, a curriculum
// for each, and the rules of the teaching that follows. Pages and node share it.

export {
  createCustomCurriculum,
  createRoleCurriculum,
  TRAINING_AREAS,
  type TrainingAreaId,
} from './ai-directory/curriculum.js';
export { DEPARTMENT_GROUPS } from './ai-directory/groups.js';
export { directoryByGroup, directoryPreset, isNamedBy } from './ai-directory/lookup.js';
export type { DirectoryProfile } from './ai-directory/profile.js';
export { AI_DIRECTORY } from './ai-directory/profiles.js';
export { trainingProgress, validateTrainingSubmission } from './ai-directory/training.js';
export { INDUSTRIES } from './industry-role-catalog.js';

/** Stored in the employee records that are made from a profile. */
export const DIRECTORY_VERSION = '2.0.0';
