/** Calculates a note: spreads discounts and surcharges over the items, and adds up taxes and totals. */
import type { ImpostosJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import {
  addCents,
  fromCents,
  lineTotal,
  percentOf,
  round,
  share,
  sum,
  toCents,
  type Decimal,
} from "../../../src/core/money/money.ts";
import { taxBurden } from "./document.ts";

/**
 * Amounts given for the whole note and divided among its items. Each needs its entry in
 * manualFlags, which spread() looks up.
 */
type Part = "valorFrete" | "valorSeguro" | "valorOutrasDespesas";
/** Flags of items with an own surcharge. */
export const manualFlags = {
  valorFrete: "freteManual",
  valorSeguro: "seguroManual",
  valorOutrasDespesas: "outrasDespesasManual",
} as const;

/** Spreads an amount over the items without an own one. */
function spread(items: NfeProdutoJson[], part: Part, amount: Decimal): NfeProdutoJson[] {
  const flag = manualFlags[part];
  const free = items.filter((item) => !item[flag]);
  // If each item has its own amount, nobody is left to take a share, and the note's amount has no
  // effect.
  if (!free.length) return items;
  const typed = sum(items.filter((item) => item[flag]).map((item) => item[part]));
  // Own amounts come off first: of 100.00 freight with 30.00 typed on one item, 70.00 goes to the
  // others by their totals. If 120.00 was typed, the others get zero.
  const shares = share(
    Math.max(0, toCents(amount) - toCents(typed)),
    free.map(({ total }) => total),
  );
  // Finds each share by the identity of the item object, so the items must not be copied between
  // the filter and this line.
  return items.map((item) => (item[flag] ? item : { ...item, [part]: fromCents(shares[free.indexOf(item)]) }));
}

/** Quantity and price in the taxable unit, which equals the sales unit if there is no factor. */
function inTaxableUnit(item: NfeProdutoJson): NfeProdutoJson {
  const { un = "UN", unTrib, quantidade, valorUnitario } = item;
  // Zero stands for no conversion: the taxable unit is missing or equal to the sales unit, or no
  // factor was typed.
  const factor = unTrib && unTrib !== un ? Number(item.fatorConversaoUnidadeTrib ?? 0) : 0;
  // Written as a negation so that NaN also ends here, not only zero and negative factors. The
  // taxable unit is then overwritten by the sales unit.
  if (!(factor > 0))
    return {
      ...item,
      unTrib: un,
      fatorConversaoUnidadeTrib: 1,
      quantidadeTrib: quantidade,
      valorUnitarioTrib: valorUnitario,
    };
  // Two boxes at 30.00 with a factor of 12 become 24 pieces at 2.50. The price keeps ten decimals,
  // so that quantity times price stays close to the line's total.
  return {
    ...item,
    quantidadeTrib: round(Number(quantidade ?? 0) * factor, 4),
    valorUnitarioTrib: round(Number(valorUnitario ?? 0) / factor, 10),
  };
}

/** Calculates the items' amounts, on which taxes are based. */
export function withAmounts(note: NfeJson): NfeJson {
  const priced = (note.produtos ?? []).map((item): NfeProdutoJson => ({
    ...inTaxableUnit(item),
    total: fromCents(lineTotal(item.valorUnitario, item.quantidade)),
  }));
  // Value and percentage both count from the full line: 5.00 and 10% on 100.00 give 15.00. The
  // discount can't exceed the line.
  const own = priced.map(({ total, descontoValor, descontoPercentual }) =>
    Math.min(toCents(total), toCents(descontoValor) + percentOf(toCents(total), descontoPercentual)),
  );
  const left = priced.map(({ total }, index) => toCents(total) - own[index]);
  const whole = addCents(left);
  // The note's discount counts from what the items' own ones have left. With 85.00 left on that
  // line and 115.00 on another, 10% of 200.00 is 20.00, spread as 8.50 and 11.50.
  const shares = share(
    Math.min(whole, toCents(note.descontoValor) + percentOf(whole, note.descontoPercentual)),
    left.map(fromCents),
  );
  const discounted = priced.map((item, index) => {
    // The first line of the example ends with a discount of 23.50 and a subtotal of 76.50.
    const discount = own[index] + shares[index];
    return { ...item, descontoRateado: fromCents(discount), subtotal: fromCents(toCents(item.total) - discount) };
  });
  const parts: Part[] = ["valorFrete", "valorSeguro", "valorOutrasDespesas"];
  // Each round works on the items of the round before, so the three amounts add up on the same
  // items. Shares follow the totals before discount.
  const produtos = parts.reduce<NfeProdutoJson[]>((items, part) => spread(items, part, note[part]), discounted);
  const of = (name: keyof NfeProdutoJson) => sum(produtos.map((item) => item[name] as Decimal));
  // These sums come from the items, not from the amounts typed on the note, so both agree even
  // where own amounts exceed the note's. withTotals reads them and the items' taxes, so it has to
  // run after this and after the taxes.
  return {
    ...note,
    produtos,
    subtotal: of("total"),
    totalDesconto: of("descontoRateado"),
    totalFrete: of("valorFrete"),
    totalSeguro: of("valorSeguro"),
    totalOutrasDespesas: of("valorOutrasDespesas"),
  };
}

/** Adds up one tax over all items. */
const overAll = (taxes: readonly ImpostosJson[]) => (read: (taxes: ImpostosJson) => Decimal) => sum(taxes.map(read));

/** Totals of the new taxes (IBS, CBS, IS), in the groups of the layout. */
function reformTotals(taxes: readonly ImpostosJson[]): NonNullable<NfeJson["totais"]> {
  const of = overAll(taxes);
  const partOf = (name: "ibsUf" | "ibsMunicipio" | "cbs", part: "diferimento" | "devolucaoTributos") =>
    of(({ ibsCbs }) => ibsCbs?.[name]?.[part]?.valor);
  // IBS has a state and a municipal part on each item, which are joined here into one value.
  const ibsPart = (part: "diferimento" | "devolucaoTributos") => ({
    valorIbs: sum([partOf("ibsUf", part), partOf("ibsMunicipio", part)]),
  });
  return {
    is: { valor: of(({ is }) => is?.valor) },
    ibsCbsTotal: {
      valorBase: of(({ ibsCbs }) => ibsCbs?.baseValor),
      ibs: {
        valor: of(({ ibsCbs }) => ibsCbs?.valorIbs),
        valorUf: of(({ ibsCbs }) => ibsCbs?.ibsUf?.valor),
        valorMunicipio: of(({ ibsCbs }) => ibsCbs?.ibsMunicipio?.valor),
        creditoPresumido: { valorIbs: of(({ ibsCbs }) => ibsCbs?.credPresIbs?.valor) },
        diferimento: ibsPart("diferimento"),
        devolucaoTributos: ibsPart("devolucaoTributos"),
      },
      cbs: {
        valor: of(({ ibsCbs }) => ibsCbs?.cbs?.valor),
        creditoPresumido: { valorCbs: of(({ ibsCbs }) => ibsCbs?.credPresCbs?.valor) },
        diferimento: { valorCbs: partOf("cbs", "diferimento") },
        devolucaoTributos: { valorCbs: partOf("cbs", "devolucaoTributos") },
      },
      monofasia: {
        ibs: {
          valor: of(({ ibsCbs }) => ibsCbs?.monofasia?.monofasiaPadrao?.valorIbs),
          valorRet: of(({ ibsCbs }) => ibsCbs?.monofasia?.monofasiaRet?.valorIbs),
        },
        cbs: {
          valor: of(({ ibsCbs }) => ibsCbs?.monofasia?.monofasiaPadrao?.valorCbs),
          valorRet: of(({ ibsCbs }) => ibsCbs?.monofasia?.monofasiaRet?.valorCbs),
        },
      },
      estornoCredito: {
        valorIbs: of(({ ibsCbs }) => ibsCbs?.estornoCredito?.valorIbs),
        valorCbs: of(({ ibsCbs }) => ibsCbs?.estornoCredito?.valorCbs),
      },
    },
  };
}

/** Calculates the totals of all taxes, and the amount to pay. */
export function withTotals(note: NfeJson): NfeJson {
  const taxes = (note.produtos ?? []).map(({ impostos = {} }) => impostos);
  const of = overAll(taxes);
  const totais = reformTotals(taxes);
  // reformTotals fills this group even for a note without items, hence the assertion. IBS and CBS
  // share one base, which is returned under both names below.
  const { valorBase: valorIbsBc, ibs, cbs } = totais.ibsCbsTotal!;
  const valorIcmsSt = of(({ icms }) => icms?.stValor);
  const valorIpi = of(({ ipi }) => ipi?.valor);
  const valorIcmsDesoneracao = of(({ icms }) => icms?.desoneracaoValor);
  const { subtotal, totalFrete, totalSeguro, totalOutrasDespesas } = note;
  // Only what is charged on top of the price: ICMS, PIS and COFINS are contained in it and stay
  // out.
  const added = [
    totalFrete,
    totalSeguro,
    totalOutrasDespesas,
    valorIcmsSt,
    of(({ icms }) => icms?.stFcpValor),
    valorIpi,
  ];
  // Goods of 200.00 less 20.00 discount, with 15.00 freight and 9.75 IPI, make 204.75. Relieved
  // ICMS lowers the amount.
  const total = sum([subtotal, -Number(note.totalDesconto ?? 0), ...added, -valorIcmsDesoneracao]);
  const totalPago = sum((note.pagamentos ?? []).map(({ valor }) => valor));
  // Paying 210.00 for 204.75 gives 5.25 change; paying too little gives zero, not a negative
  // amount.
  return {
    ...note,
    valorIcms: of(({ icms }) => icms?.valor),
    valorIcmsBc: of(({ icms }) => icms?.baseValor),
    valorIcmsDesoneracao,
    valorIcmsSt,
    valorIcmsStBc: of(({ icms }) => icms?.stBaseValor),
    valorIcmsIntereFcp: of(({ icms }) => icms?.interestadualFcpValor),
    valorIcmsIntereDestino: of(({ icms }) => icms?.interestadualValorDestino),
    valorIcmsIntereOrigem: of(({ icms }) => icms?.interestadualValorOrigem),
    valorIpi,
    valorPis: of(({ pis }) => pis?.valor),
    valorCofins: of(({ cofins }) => cofins?.valor),
    valorIbs: ibs?.valor,
    valorIbsBc,
    valorCbs: cbs?.valor,
    valorCbsBc: valorIbsBc,
    valorIs: totais.is?.valor,
    valorIsBc: of(({ is }) => is?.baseValor),
    totalTributos: sum(taxes.map(taxBurden)),
    total,
    totalPago,
    troco: round(Math.max(0, totalPago - total)),
    totais: { ...totais, valorNfTot: total },
  };
}
