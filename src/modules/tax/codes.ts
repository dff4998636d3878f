/** Situation codes of the taxes, for choices. */
import type { Regime } from "./shared/itemTaxes.ts";

interface Option {
  value: string;
  text: string;
}

const options = (codes: Record<string, string>): Option[] =>
  Object.entries(codes).map(([value, text]) => ({ value: value.slice(1), text: `${value.slice(1)} · ${text}` }));

const fuels = {
  _02: "Monofásico sobre combustíveis",
  _15: "Monofásico, com responsabilidade por retenção",
  _53: "Monofásico, com recolhimento diferido",
  _61: "Monofásico, cobrado anteriormente",
};

// The sign before each code keeps an order that numbers as names would lose.
export const icmsCst: Option[] = options({
  _00: "Tributada integralmente",
  _10: "Tributada, com substituição tributária",
  _20: "Com redução da base",
  _30: "Isenta ou não tributada, com substituição tributária",
  _40: "Isenta",
  _41: "Não tributada",
  _50: "Com suspensão",
  _51: "Com diferimento",
  _60: "ICMS cobrado anteriormente por substituição",
  _70: "Com redução da base e substituição tributária",
  _90: "Outras",
  ...fuels,
});

export const icmsCsosn: Option[] = options({
  _101: "Com permissão de crédito",
  _102: "Sem permissão de crédito",
  _103: "Isenta pela faixa de receita",
  _201: "Com crédito e substituição tributária",
  _202: "Sem crédito, com substituição tributária",
  _203: "Isenta pela faixa de receita, com substituição tributária",
  _300: "Imune",
  _400: "Não tributada",
  _500: "ICMS cobrado anteriormente por substituição",
  _900: "Outros",
  ...fuels,
});

export const icmsCodes = (regime: Regime): Option[] => (regime === "NORMAL" ? icmsCst : icmsCsosn);

export const pisCofinsCodes: Option[] = options({
  _01: "Tributada, alíquota básica",
  _02: "Tributada, alíquota diferenciada",
  _04: "Monofásica, revenda com alíquota zero",
  _05: "Substituição tributária",
  _06: "Alíquota zero",
  _07: "Isenta",
  _08: "Sem incidência",
  _09: "Com suspensão",
  _49: "Outras saídas",
  _99: "Outras operações",
});
