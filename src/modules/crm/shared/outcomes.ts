/** How a deal stands, for both sides. */
import type { DealDataJson, DealOutcomeJson, MessageJson } from "#schema/apps/message/message_pb.js";

export const dealOutcomes = [
  { value: "DEAL_OUTCOME_OPEN", label: "Em andamento", tone: "info" },
  { value: "DEAL_OUTCOME_CONCLUDED", label: "Ganha", tone: "success" },
  { value: "DEAL_OUTCOME_LOST", label: "Perdida", tone: "danger" },
] as const;

const outcomeNames: DealOutcomeJson[] = [
  "DEAL_OUTCOME_UNSPECIFIED",
  "DEAL_OUTCOME_OPEN",
  "DEAL_OUTCOME_CONCLUDED",
  "DEAL_OUTCOME_LOST",
];

/** Outcomes travel by name; older programs send the number. */
export function outcomeOf(value: unknown): DealOutcomeJson {
  const name =
    typeof value === "number" || /^\d+$/.test(String(value ?? ""))
      ? outcomeNames[Number(value)]
      : (value as DealOutcomeJson | undefined);
  return !name || name === "DEAL_OUTCOME_UNSPECIFIED" ? "DEAL_OUTCOME_OPEN" : name;
}

export const isOpenDeal = ({ dealData }: Pick<MessageJson, "dealData">): boolean =>
  outcomeOf(dealData?.outcome) === "DEAL_OUTCOME_OPEN";

/** Whatever is closed and not won was lost. */
export const outcomeLabel = (value: unknown): string =>
  (dealOutcomes.find((entry) => entry.value === outcomeOf(value)) ?? dealOutcomes[2]).label;

export const dealName = (title: string | undefined): string => title?.trim() || "Oportunidade sem título";

/** The stage as a bar or a board orders it; a stage that the funnel has lost counts as the first. */
export const stagePosition = (stages: readonly { id?: string }[], { stageId }: DealDataJson): number =>
  Math.max(
    0,
    stages.findIndex(({ id }) => id === stageId),
  );
