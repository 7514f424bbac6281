// The employee records that the manager writes. None of them grants anything on the node.

import type { Fields } from '../../../../public/common/fields.js';
import {
  createRoleCurriculum,
  DIRECTORY_VERSION,
  type DirectoryProfile,
  directoryPreset,
} from '../../../../public/workforce/ai-directory.js';
import { MANAGER_TEMPLATE } from '../../../../public/workforce/named-employees.js';
import type { RoomChange } from '../../../workspace/room-writer.js';
import { type ManagerServices, timestamp } from './services.js';

export const MOST_EMPLOYEES = 550;
export const AWAITING_ENROLLMENT = 'awaiting-owner-enrollment';
export const CUSTOM_TEMPLATE = 'custom';

/** A directory profile other than the manager's own. */
export const specialistProfile = (templateId: unknown): DirectoryProfile | undefined =>
  typeof templateId === 'string' && templateId !== MANAGER_TEMPLATE
    ? directoryPreset(templateId)
    : undefined;

export const profileFields = ({ id, name, title, department }: DirectoryProfile) => ({
  name: name || title,
  role: title,
  templateId: id,
  department,
  directoryVersion: DIRECTORY_VERSION,
  trainingPlan: createRoleCurriculum(id),
});

export const employeeChange = (entityId: string, patch: Fields): RoomChange => ({
  entityType: 'ai-employee',
  entityId,
  patch,
});

/** A new employee, who waits for the owner's enrolment. */
export const newEmployee = (
  services: ManagerServices,
  organizationId: string,
  employeeId: string,
  fields: Fields,
): RoomChange =>
  employeeChange(employeeId, {
    ...fields,
    organizationId,
    executionState: AWAITING_ENROLLMENT,
    independentlyQualified: false,
    approvedCapabilities: [],
    createdAt: timestamp(services),
  });
