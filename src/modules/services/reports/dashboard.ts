/*
 * Turns the totals of a period of daily reports into a fixed row of eight cards with title, value,
 * subtitle and, for some, a colour type. Minutes become HH:MM texts and shares become Brazilian
 * number texts. It is a pure calculation: it keeps nothing between calls.
 */
import type { DashboardResponseJson } from "#schema/rdo/rdo_pb.js";
import { minutosParaHHMM } from "@/modules/orders/shared/horas";

/** Overtime above this part of all hours, in percent, calls for attention. */
const MOST_OVERTIME = 20;

/**
 * Expects a value that is in percent already and adds no sign: 12.34 with one decimal gives
 * "12,3".
 */
const percent = (value: number, decimals = 0) =>
  value.toLocaleString("pt-BR", { minimumFractionDigits: decimals, maximumFractionDigits: decimals });
/**
 * A count of 0 divides by 1 instead, which avoids NaN and Infinity. 125 minutes over 2 people are
 * 62.5, rounded to 63.
 */
const average = (total: number, count: number) => minutosParaHHMM(Math.round(total / (count || 1)));

/** The figures of a period, as cards. */
export function dashboardCards(answer: DashboardResponseJson) {
  // Members may be absent from the answer, and undefined would turn the sums below into NaN.
  const {
    totalMinutos = 0,
    horasNormaisMinutos = 0,
    horas50Minutos = 0,
    horas100Minutos = 0,
    percentualExtras = 0,
    noturnoMinutos = 0,
    relatorios = 0,
    colaboradores = 0,
    ordens = 0,
    comImpedimento = 0,
    aLancarMinutos = 0,
    percentualLancado = 0,
    rascunhos = 0,
  } = answer;
  const alert = (isOn: boolean) => (isOn ? ("danger" as const) : ("success" as const));
  // Overtime of exactly 20% stays without a type, since the comparison is strict; spreading
  // `false` adds no member. Normal hours of 300 out of 400 minutes read "75% do total", and a
  // period without minutes reads 0%.
  return [
    { title: "Horas da equipe", value: minutosParaHHMM(totalMinutos), subtitle: `${relatorios} relatórios` },
    {
      title: "Horas normais",
      value: minutosParaHHMM(horasNormaisMinutos),
      subtitle: `${percent((horasNormaisMinutos * 100) / (totalMinutos || 1))}% do total`,
    },
    {
      title: "Horas extras",
      value: minutosParaHHMM(horas50Minutos + horas100Minutos),
      subtitle: `${percent(percentualExtras, 1)}% · 50% e 100%`,
      ...(percentualExtras > MOST_OVERTIME && { type: "warning" as const }),
    },
    { title: "Adicional noturno", value: minutosParaHHMM(noturnoMinutos), subtitle: "fora do total" },
    {
      title: "Colaboradores",
      value: colaboradores,
      subtitle: `média ${average(totalMinutos, colaboradores)} por pessoa`,
    },
    { title: "Média por relatório", value: average(totalMinutos, relatorios), subtitle: `${ordens} OS no período` },
    {
      title: "Dias com impedimento",
      value: comImpedimento,
      subtitle: comImpedimento ? "relatórios Impedido ou com impedimentos" : "nenhum bloqueio",
      type: alert(comImpedimento > 0),
    },
    {
      title: "A lançar na OS",
      value: minutosParaHHMM(aLancarMinutos),
      subtitle: `lançado ${percent(percentualLancado)}% · ${rascunhos} rascunhos`,
      type: alert(aLancarMinutos > 0),
    },
  ];
}
