import type { ActivityJson, ActivityTypeJson } from "#schema/crm_activity/crm_activity_pb.js";

export const ActivityType = { UNSPECIFIED: 0, TASK: 1, CALL: 2, EMAIL: 3, WHATSAPP: 4, MEETING: 5 } as const;
type ActivityTypeNumber = (typeof ActivityType)[keyof typeof ActivityType];

interface ActivityTypeOption {
  value: ActivityTypeNumber;
  text: string;
  /** How long it takes usually. */
  minutes: number;
  color: string;
  icon: string;
}

export const activityTypes: ActivityTypeOption[] = [
  { value: 1, text: "Tarefa", minutes: 30, color: "#3b82f6", icon: "ri-task-line" },
  { value: 2, text: "Ligação", minutes: 15, color: "#22c55e", icon: "ri-phone-line" },
  { value: 3, text: "E-mail", minutes: 15, color: "#8b5cf6", icon: "ri-mail-line" },
  { value: 4, text: "WhatsApp", minutes: 15, color: "#25d366", icon: "ri-whatsapp-line" },
  { value: 5, text: "Reunião", minutes: 60, color: "#f59e0b", icon: "ri-group-line" },
];

const PREFIX = "ACTIVITY_TYPE_";

/** The number of a type that came by its name, with or without its prefix. */
export function activityTypeNumber(type: unknown): ActivityTypeNumber {
  if (typeof type === "number") return type as ActivityTypeNumber;
  return (
    ActivityType[
      String(type ?? "")
        .toUpperCase()
        .replace(PREFIX, "") as keyof typeof ActivityType
    ] ?? 0
  );
}

export const activityTypeName = (type: unknown): ActivityTypeJson => {
  const number = activityTypeNumber(type);
  return `${PREFIX}${(Object.keys(ActivityType) as (keyof typeof ActivityType)[]).find((name) => ActivityType[name] === number)!}`;
};

/** The type that an automation or an AI names; a task where it is none. */
export const activityTypeOrTask = (type: unknown): ActivityTypeJson =>
  activityTypeName(activityTypeNumber(type) || ActivityType.TASK);

export const typeOption = (type: unknown): ActivityTypeOption =>
  activityTypes.find(({ value }) => value === activityTypeNumber(type)) ?? activityTypes[0]!;

/** An activity as screens hold it: its type is the number. */
export type Activity = Omit<ActivityJson, "type"> & { type?: ActivityTypeNumber; completed?: boolean };

export const isOverdue = (
  { completedAt, dueAt }: Pick<ActivityJson, "completedAt" | "dueAt">,
  now = Date.now(),
): boolean => !completedAt && Boolean(dueAt) && Date.parse(dueAt!) < now;
