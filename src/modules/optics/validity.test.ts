/*
 * Checks validadeReceita by fixed dates of prescription and sale, so no result depends on the day
 * of the run.
 */
import { expect, it } from "vitest";
import { validadeReceita } from "./validity";

const on = (day: string) => `${day}T12:00:00.000Z`;
const check = (data: string, sold: string, settings = {}, origem = "RECEITA_MEDICA") =>
  validadeReceita({ createdAt: on(sold), otica: { receita: { data: on(data), origem } } }, settings);

it("tells when the prescription was too old on the day of the sale", () => {
  // The last day still counts: twelve months end on 2026-11-18, the day of the sale.
  expect(check("2025-11-18", "2026-11-18").vencida).toBeUndefined();
  expect(check("2025-11-18", "2026-11-19")).toEqual({
    vencida: "A receita venceu em 18/11/2026 (validade de 12 meses).",
  });
  expect(check("2025-11-18", "2026-11-19", { validadeReceitaMeses: 24, validadeReceitaMesesCrianca: 12 })).toEqual({
    crianca: "Se for de criança, a receita venceu em 18/11/2026 (validade de 12 meses).",
  });
  // Six months for a child end on 2026-12-18, after the sale, so not even that warning appears.
  expect(check("2026-06-18", "2026-11-18")).toEqual({});
  expect(check("2020-01-01", "2026-11-18", {}, "REPOSICAO_MESMO_GRAU")).toEqual({});
  expect(validadeReceita({ otica: { receita: {} } })).toEqual({});
});
