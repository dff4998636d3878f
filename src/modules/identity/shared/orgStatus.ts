import type { OrgStatusJson } from "#schema/org/org_pb.js";

/** The states of a company, for select boxes. */
export const orgStatuses: { value: OrgStatusJson; text: string }[] = [
  { value: "STATUS_ACTIVE", text: "Ativa" },
  { value: "STATUS_BLOCKED", text: "Bloqueada" },
  { value: "STATUS_INACTIVE", text: "Inativa" },
];

export const orgStatusText = (status?: string): string => orgStatuses.find(({ value }) => value === status)?.text ?? "";

const backgrounds: Record<string, string> = {
  STATUS_ACTIVE: "var(--app-color-success)",
  STATUS_BLOCKED: "var(--app-color-danger)",
  STATUS_INACTIVE: "var(--app-color-default)",
};

/** Look of a state's cell in a list; a state that we do not know has none. */
export function orgStatusStyle(status?: string): { background: string; color: string } | undefined {
  const background = backgrounds[status ?? ""];
  return background ? { background, color: "var(--on-accent)" } : undefined;
}
