/*
 * Turns the fields of a plan into the texts that are shown for it, with a fallback wherever a
 * field is missing.
 */
import type { RelatorioDisponivelJson, ReportPlanJson } from "#schema/reportplan/reportplan_pb.js";
import { formatDatetime, type DateValue } from "@/core/format/dates";
import { planChannels } from "../shared/schedule";

export const planStates = [
  { value: "SITUACAO_ATIVO", text: "Ativo" },
  { value: "SITUACAO_INATIVO", text: "Inativo" },
] as const;

/**
 * A missing or unknown state reads as the first entry of `planStates`, so the order of that list
 * matters.
 */
export const stateLabel = ({ situacao }: ReportPlanJson): string =>
  (planStates.find(({ value }) => value === situacao) ?? planStates[0]).text.toUpperCase();

export const reportLabel = ({ relatorio = "" }: ReportPlanJson, reports: readonly RelatorioDisponivelJson[]): string =>
  reports.find(({ chave }) => chave === relatorio)?.nome || relatorio;

/**
 * No channels at all reads as e-mail; a channel without a known text shows its key.
 */
export const channelsLabel = ({ canais = [] }: ReportPlanJson): string =>
  (canais.length ? canais : ["CANAL_EMAIL"])
    .map((canal) => planChannels.find(({ value }) => value === canal)?.text ?? canal)
    .join(" + ");

export const sendTime = (value: DateValue): string => formatDatetime(value, "DD/MM/YYYY HH:mm");

export const lastSendLabel = ({ ultimoEnvio, ultimosEnviados = 0 }: ReportPlanJson): string =>
  ultimoEnvio ? `${sendTime(ultimoEnvio)} (${ultimosEnviados})` : "Nunca";

/** "... e mais 70." */
export const restLabel = (total = 0, listed = 0): string => (total > listed ? `... e mais ${total - listed}.` : "");

/**
 * Needs a letter right after `<` or `</`: "<b>" counts, "2 < 3" doesn't.
 */
export const isHtml = (text: string): boolean => /<\/?[a-z][^>]*>/i.test(text);
