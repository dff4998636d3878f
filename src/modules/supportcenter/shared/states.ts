/** States and priorities of cases: as they travel, as numbers on the screens, and in words; for both sides. */
import type { PriorityJson } from "#schema/apps/message/message_pb.js";
import type { CaseStatusJson } from "#schema/supportcenter/case/case_pb.js";

export const WAITING = 1;
export const IN_SERVICE = 2;
export const RESOLVED = 3;
export const CLOSED = 4;

/**
 * The names must match the schema's spelling exactly, since `numberIn` compares them as they are.
 */
export const statuses: readonly { value: number; name: CaseStatusJson; text: string; color: string }[] = [
  { value: WAITING, name: "CASE_STATUS_WAITING", text: "Aguardando", color: "orange" },
  { value: IN_SERVICE, name: "CASE_STATUS_IN_SERVICE", text: "Em atendimento", color: "blue" },
  { value: RESOLVED, name: "CASE_STATUS_RESOLVED", text: "Resolvido", color: "green" },
  { value: CLOSED, name: "CASE_STATUS_CLOSED", text: "Encerrado", color: "gray" },
];

export const priorities: readonly { value: number; name: PriorityJson; text: string }[] = [
  { value: 1, name: "PRIORITY_LOW", text: "Baixa" },
  { value: 2, name: "PRIORITY_MEDIUM", text: "Média" },
  { value: 3, name: "PRIORITY_HIGH", text: "Alta" },
  { value: 4, name: "PRIORITY_URGENT", text: "Urgente" },
];

/**
 * Takes a name, a number or a number as text: "CASE_STATUS_RESOLVED", 3 and "3" all give 3. An
 * unknown name or a missing value gives 0, which no entry of the two tables uses. Other numbers
 * pass through without a check against the table.
 */
const numberIn = (table: readonly { value: number; name: string }[], value: unknown): number =>
  table.find(({ name }) => name === value)?.value ?? (Number(value) || 0);

export const statusNumber = (value: unknown): number => numberIn(statuses, value);
export const priorityNumber = (value: unknown): number => numberIn(priorities, value);
