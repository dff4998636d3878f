/**
 * All taxes of one item of a note. Client and gateway compute them here, from the taxation profile, for the day on which
 * the note is issued.
 */
import type { ImpostoIbsCbsJson, ImpostoIsJson } from "#schema/nfe/reform_pb.js";
import type {
  AliquotasNacionaisJson,
  ImpostoIcmsJson,
  ImpostoIpiJson,
  ImpostoPisJson,
  ImpostosJson,
  NfeProdutoJson,
  PerfilMonofasicoJson,
} from "#schema/nfe/item_pb.js";
import type { Produto_DadosFiscaisJson } from "#schema/produto/produto_pb.js";
import type { TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import type { Day } from "../../../core/money/dueDates.ts";
import {
  fromCents,
  lineTotal,
  percentOf,
  round,
  sum,
  toCents,
  type Cents,
  type Decimal,
  multiply,
} from "../../../core/money/money.ts";
import {
  classificationOf,
  EXPORT,
  FUEL,
  FUEL_PAID,
  FULLY_TAXED,
  missingCbs,
  missingFuel,
  MISSING_SELECTIVE,
  PIS_COFINS_END,
  reformRates,
  SELECTIVE_START,
  type FuelReform,
  type ReformRates,
} from "./reform.ts";
import { internalRate, isImported, standardRate } from "./states.ts";

export type Regime = "INDIVIDUAL" | "SIMPLES" | "NORMAL";

export interface TaxIssuer {
  uf: string;
  regime: string;
  /** Companies of the Simples show IBS and CBS only if they want to. */
  destacaIbsCbs?: boolean;
}

export interface TaxBuyer {
  /** Empty: buys at the counter, in the issuer's state; "EX": abroad. */
  uf?: string;
  /** Where he lives, if he took the goods along. */
  home?: string;
  /** Buys to sell again; otherwise he is the final consumer. */
  revenda?: boolean;
  /** "1" contributes to ICMS. */
  contribuinte?: string;
  /** Not a company. Who contributes to ICMS all the same is a farmer. */
  isPerson?: boolean;
}

/** What an item is worth: `descontoRateado` holds all its discounts. */
type TaxedItem = Pick<
  NfeProdutoJson,
  | "quantidade"
  | "quantidadeTrib"
  | "valorUnitario"
  | "descontoRateado"
  | "valorFrete"
  | "valorSeguro"
  | "valorOutrasDespesas"
  | "adicionalTributado"
> & {
  /** With `manual`, its codes and rates count instead of the profile's. */
  impostos?: ImpostosJson;
};

export interface TaxCase {
  /** The day of issue. */
  date: Day;
  /** Of goods that go back: a day of the month in which they were sold. */
  soldOn?: Day;
  issuer: TaxIssuer;
  buyer: TaxBuyer;
  profile: TributacaoJson;
  item: TaxedItem;
  /** What the product says itself; values above 0 win over the profile. */
  product?: Produto_DadosFiscaisJson;
  /** ICMS in reais for each unit of a fuel. */
  fuelIcms?: number;
  /** IBS and CBS in reais for each unit of it. */
  fuelReform?: FuelReform;
  /** The goods come in: a return, or what the company takes in by a note of its own. */
  isEntry?: boolean;
  /** Sold at the counter by a consumer note, which has no place for IPI. */
  isWithoutIpi?: boolean;
  /** What prices hold in taxes, about, by the product's NCM. */
  ncm?: {
    aliquotaFederal?: Decimal;
    aliquotaFederalImportados?: Decimal;
    aliquotaEstadual?: Decimal;
    aliquotaMunicipal?: Decimal;
  };
  /** Rates that replace the published ones. */
  rates?: ReformRates;
}

type ReformTax = NonNullable<ImpostoIbsCbsJson["cbs"]>;

export interface ItemTaxes {
  impostos: ImpostosJson;
  /** Price and quantity with discounts and additions: what taxes are computed on. */
  valor: number;
  /** Total with the taxes that come on top. */
  total: number;
  /** Why the note cannot be issued like this, in words for the user. */
  faltas: string[];
}

/** A consumer without state registration, who sells nothing on. At the counter everybody is one. */
export const isConsumer = ({ revenda, contribuinte }: TaxBuyer): boolean => !revenda && contribuinte !== "1";

/** Also a farmer uses up what he buys, unless he says that he sells it on. */
export const usesUp = (buyer: TaxBuyer): boolean => isConsumer(buyer) || Boolean(buyer.isPerson && !buyer.revenda);

/** A consumer in another state. */
export const isConsumerIn = (uf: string, issuerUf: string, buyer: TaxBuyer): boolean =>
  uf !== issuerUf && uf !== "EX" && isConsumer(buyer);

export const regimeOf = (regime: string | undefined): Regime =>
  regime === "SIMPLES" || regime === "INDIVIDUAL" ? regime : "NORMAL";

/** Codes under which the issuer charges ICMS himself, and those with tax substitution. */
const charging = new Set(["00", "10", "20", "51", "70", "90", "900"]);
export const substituting = new Set(["10", "30", "70", "201", "202", "203"]);
/** Anything else, also substitution where its rate is named: goods go back with what was charged for them. */
const others = new Set(["90", "900"]);
/** ICMS was withheld when the goods came in. */
export const withheld = new Set(["60", "500"]);
/** Codes of substitution in the normal regime and in the Simples: it holds for the goods, whoever sells them. */
const sameSubstitution = [
  ["60", "500"],
  ["10", "202"],
  ["10", "201"],
  ["30", "203"],
  ["70", "202"],
] as const;

/**
 * The ICMS code of a profile under a regime. The usual one, which forms fill in, gives way where another regime's code says
 * that the goods are under substitution: otherwise a company that changes its regime would pay their ICMS twice.
 */
export function icmsCodeOf({ icmsPorRegime = {} }: TributacaoJson, regime: Regime): string {
  const usual = regime === "NORMAL" ? "00" : "102";
  const own = icmsPorRegime[regime]?.cst || usual;
  if (own !== usual) return own;
  const all = Object.values(icmsPorRegime).map(({ cst }) => cst);
  const same = sameSubstitution.find((codes) => codes.some((code) => all.includes(code)));
  return same?.[regime === "NORMAL" ? 0 : 1] ?? own;
}

/** Nobody sells on what a consumer buys: there is nothing to substitute, and nobody takes a credit. Another state gets its difference. */
const toConsumer: Record<string, string> = {
  "10": "00",
  "30": "40",
  "70": "20",
  "101": "102",
  "201": "102",
  "202": "102",
  "203": "103",
};
const fuelCodes: Record<string, PerfilMonofasicoJson> = {
  "02": "PERFIL_MONOFASICO_PADRAO",
  "15": "PERFIL_MONOFASICO_SUBSTITUTO",
  "53": "PERFIL_MONOFASICO_DIFERIMENTO",
  "61": "PERFIL_MONOFASICO_SUBSTITUIDO",
};
/** Whether fuel is charged once under this code, by companies of every regime. */
export const isFuelCode = (cst = ""): boolean => cst in fuelCodes;

type FuelProfile = Pick<ImpostoIcmsJson, "cst" | "perfilMonofasico">;
const NO_PROFILE = "PERFIL_MONOFASICO_UNSPECIFIED";

/** Code and profile say the same of a fuel: whichever was changed brings the other one along. */
export function withFuelProfile<T extends FuelProfile>(icms: T, before: FuelProfile = {}): T {
  const { cst = "", perfilMonofasico = NO_PROFILE } = icms;
  const ofCode = fuelCodes[cst] ?? NO_PROFILE;
  if (cst !== (before.cst ?? "") || perfilMonofasico === (before.perfilMonofasico ?? NO_PROFILE))
    return perfilMonofasico === ofCode ? icms : { ...icms, perfilMonofasico: ofCode };
  const code = Object.keys(fuelCodes).find((known) => fuelCodes[known] === perfilMonofasico);
  return { ...icms, perfilMonofasico, cst: code ?? (ofCode === NO_PROFILE ? cst : "") };
}

/** The code for goods that leave, or come in, which says the same as this one. */
export const ipiCode = (cst: string, isEntry = false): string =>
  isEntry ? cst.replace(/^5(?=[0-5]$)/, "0").replace("99", "49") : cst.replace(/^0(?=[0-5]$)/, "5").replace("49", "99");

/** Without contribution, whatever rate stands there. */
const freeOfPisCofins = new Set(["04", "05", "06", "07", "08", "09"]);

const above0 = (...values: Decimal[]): number => values.map(Number).find((value) => value > 0) ?? 0;
const reduced = (amount: Cents, percent: Decimal): Cents => amount - percentOf(amount, percent);

/**
 * The added margin is written for sales within a state. From a state with a lower rate it grows, so that both pay the same
 * in the end; companies of the Simples keep it as it is.
 */
function marginTo(margin: number, regime: Regime, own: Decimal, final: Decimal): number {
  const [charged, atTheEnd] = [Number(own), Number(final)];
  return margin && regime === "NORMAL" && charged < atTheEnd
    ? round(((100 + margin) * (100 - charged)) / (100 - atTheEnd) - 100)
    : margin;
}

/** A farmer elsewhere sells nothing on: what is withheld for his state is the difference between both rates, which is part of its own base. */
const differenceOf = (own: Decimal, final: Decimal): number =>
  round(Math.max(0, (100 * (100 - Number(own))) / (100 - Number(final)) - 100), 4);

/** Codes and rates as the profile says them. */
function rulesOf({ issuer, buyer, profile, product = {} }: TaxCase): ImpostosJson {
  const regime = regimeOf(issuer.regime);
  const uf = buyer.uf || issuer.uf;
  const isExport = uf === "EX";
  const state = profile.icmsPorUf?.[uf];
  const origem = product.icmsOrigem || "0";
  const reducaoBase = above0(product.icmsReducaoBase, state?.reducaoBase);
  const codeOfRegime = icmsCodeOf(profile, regime);
  let cst = regime === "NORMAL" ? state?.cst || (isExport ? "41" : codeOfRegime) : isExport ? "300" : codeOfRegime;
  const isHere = uf === issuer.uf;
  // What the company says for sales within its own state holds for all who buy there.
  const isSaid = regime === "NORMAL" && isHere && state?.cst;
  if ((isConsumer(buyer) || (isHere && usesUp(buyer))) && !isSaid) cst = toConsumer[cst] ?? cst;
  // What was withheld was for sales within the state: a consumer elsewhere is charged in full, and his state gets its difference.
  if (cst === "60" && !state?.cst && isConsumerIn(uf, issuer.uf, buyer)) cst = "00";
  // A reduced base has codes of its own.
  if (reducaoBase && cst === "00") cst = "20";
  if (reducaoBase && cst === "10") cst = "70";
  if (!reducaoBase && cst === "20") cst = "00";
  if (!reducaoBase && cst === "70") cst = "10";
  const contributions = profile.pisCofinsPorRegime?.[regime];
  const contributionCode =
    isExport && regime === "NORMAL" ? "08" : contributions?.cst || (regime === "NORMAL" ? "01" : "49");
  const ipi = regime === "NORMAL" && !isExport ? above0(product.ipiAliquota, profile.ipiAliquota) : 0;
  const aliquota =
    (charging.has(cst) && cst !== "900") || substituting.has(cst)
      ? state?.aliquota || standardRate(issuer.uf, uf, origem)
      : 0;
  const stAliquota = above0(product.icmsStAliquota, state?.stAliquota, internalRate(uf));
  const stMva = above0(product.icmsStMargemValorAdicional, profile.icmsStMargemValorAdicional);
  return {
    icms: {
      origem,
      cst,
      aliquota,
      reducaoBase,
      ...(state?.fcpAliquota && { interestadualFcpAliquota: state.fcpAliquota }),
      ...(substituting.has(cst) && {
        stMva: isHere
          ? stMva
          : usesUp(buyer)
            ? differenceOf(aliquota, stAliquota)
            : marginTo(stMva, regime, aliquota, stAliquota),
        stAliquota,
        stReducaoBase: above0(product.icmsStReducaoBase, profile.icmsStReducaoBase),
      }),
    },
    ...(ipi && { ipi: { cst: "50", aliquota: ipi, codigoEnquadramento: "999" } }),
    pis: { cst: contributionCode, aliquota: contributions?.pisAliquota ?? 0 },
    cofins: { cst: contributionCode, aliquota: contributions?.cofinsAliquota ?? 0 },
    ibsCbs: { cClassTrib: isExport ? EXPORT : profile.classificacaoTributaria || FULLY_TAXED },
  };
}

/** What was worked out earlier: with another code or buyer some of it is no longer charged. */
const icmsResults = [
  "baseValor",
  "valor",
  "fcpValor",
  "diferimentoValor",
  "creditoValor",
  "stBaseValor",
  "stValor",
  "stFcpValor",
  "perfilMonofasico",
  "monofasicoValor",
  "interestadualBaseValor",
  "interestadualAliquota",
  "interestadualAliquotaDestino",
  "interestadualValorDestino",
  "interestadualValorOrigem",
  "interestadualFcpValor",
] satisfies (keyof ImpostoIcmsJson)[];

/** How much of it is charged by the unit: of bottled gas the kilos, and not the bottles. */
const taxedUnits = ({ quantidadeTrib, quantidade }: TaxedItem): number => Number(quantidadeTrib || quantidade || 0);

/** Fuels are charged once, in reais for each unit. */
function fuelTaxOf(
  rules: ImpostoIcmsJson,
  perfilMonofasico: PerfilMonofasicoJson,
  { item, fuelIcms }: TaxCase,
): ImpostoIcmsJson {
  const monofasicoAliquota = Number(rules.monofasicoAliquota || fuelIcms || 0);
  const monofasicoQuantidade = Number(rules.monofasicoQuantidade || taxedUnits(item));
  return {
    ...rules,
    aliquota: 0,
    reducaoBase: 0,
    perfilMonofasico,
    monofasicoAliquota,
    monofasicoQuantidade,
    monofasicoValor: multiply(monofasicoAliquota, monofasicoQuantidade),
  };
}

/** What the issuer owes for his own sale; a part of it may be paid later. */
function ownTaxOf(rules: ImpostoIcmsJson, base: Cents, whole: Cents): ImpostoIcmsJson {
  const { cst, diferimentoPercentual, modalidadeCalculo, fcpAliquota } = rules;
  const isDeferred = cst === "51";
  const percent = above0(diferimentoPercentual, 100);
  const later = isDeferred ? percentOf(whole, percent) : 0;
  return {
    ...(isDeferred && { diferimentoPercentual: percent, diferimentoValor: fromCents(later) }),
    modalidadeCalculo: modalidadeCalculo || "3",
    baseValor: fromCents(base),
    valor: fromCents(whole - later),
    // The note's layout has no such part for companies of the Simples.
    ...(Number(fcpAliquota) && cst !== "900" && { fcpValor: fromCents(percentOf(base, fcpAliquota)) }),
  };
}

/** All pieces that go back together bear what the original did, to the cent. */
function asBefore(cents: Cents, devolvido: Decimal): Cents {
  const back = toCents(devolvido);
  return back > 0 && Math.abs(back - cents) <= Math.max(1, cents / 50) ? back : cents;
}

/** What is charged in advance for the sales to come. */
function substitutionOf(rules: ImpostoIcmsJson, atTheEnd: Cents, whole: Cents): ImpostoIcmsJson {
  const base = reduced(atTheEnd + percentOf(atTheEnd, rules.stMva), rules.stReducaoBase);
  // Companies of the Simples do not charge their own part, but it is taken off all the same.
  const own = Math.max(0, percentOf(base, rules.stAliquota) - whole);
  return {
    stModalidadeCalculo: rules.stModalidadeCalculo || "4",
    stBaseValor: fromCents(base),
    stValor: fromCents(asBefore(own, rules.stDevolvido)),
    ...(Number(rules.stFcpAliquota) && { stFcpValor: fromCents(percentOf(base, rules.stFcpAliquota)) }),
  };
}

/** A consumer's own state gets what its rate is above that of the sale. */
function destinationShareOf(
  base: Cents,
  { aliquota, interestadualFcpAliquota }: ImpostoIcmsJson,
  { issuer, buyer }: TaxCase,
): ImpostoIcmsJson {
  const uf = buyer.uf || issuer.uf;
  const destination = internalRate(uf);
  if (!(destination > 0 && isConsumerIn(uf, issuer.uf, buyer)) || regimeOf(issuer.regime) !== "NORMAL") return {};
  const rest = round(Math.max(0, destination - Number(aliquota)), 4);
  return {
    interestadualBaseValor: fromCents(base),
    interestadualAliquota: aliquota as number,
    interestadualAliquotaDestino: destination,
    interestadualValorDestino: fromCents(percentOf(base, rest)),
    interestadualValorOrigem: 0,
    ...(Number(interestadualFcpAliquota) && {
      interestadualFcpValor: fromCents(percentOf(base, interestadualFcpAliquota)),
    }),
  };
}

/** ICMS of the issuer, of the buyer's state, and of those who sell the goods on. */
function icmsOf(given: ImpostoIcmsJson, value: Cents, ipi: Cents, taxCase: TaxCase): ImpostoIcmsJson {
  const rules = { ...given };
  for (const result of icmsResults) delete rules[result];
  const { cst = "", aliquota = 0, reducaoBase = 0, creditoAliquota } = rules;
  if (fuelCodes[cst]) return fuelTaxOf(rules, fuelCodes[cst], taxCase);
  // What the consumer pays for IPI is part of what ICMS is charged on.
  const base = reduced(value + (taxCase.buyer.revenda ? 0 : ipi), reducaoBase);
  const whole = percentOf(base, aliquota);
  const isCharging = charging.has(cst) && Number(aliquota) > 0;
  const isSubstituting = substituting.has(cst) || (others.has(cst) && Number(rules.stAliquota));
  return {
    ...rules,
    baseValor: 0,
    valor: 0,
    ...(isCharging && ownTaxOf(rules, base, whole)),
    ...(Number(creditoAliquota) && { creditoValor: fromCents(percentOf(value, creditoAliquota)) }),
    ...(isSubstituting && substitutionOf(rules, value + ipi, whole)),
    ...(isCharging && destinationShareOf(base, rules, taxCase)),
  };
}

/** Without code and rate there is none, such as for goods that go back and were sold without it. */
function ipiOf(rules: ImpostoIpiJson | undefined, base: Cents, isEntry?: boolean): ImpostoIpiJson | undefined {
  if (!rules || !(rules.cst || Number(rules.aliquota))) return rules;
  return {
    ...rules,
    cst: ipiCode(rules.cst || "50", isEntry),
    baseValor: fromCents(base),
    valor: fromCents(asBefore(percentOf(base, rules.aliquota), rules.devolvido)),
  };
}

function contribution(rules: ImpostoPisJson = {}, base: Cents): ImpostoPisJson {
  const { cst = "", aliquota = 0, calculoManualBc, baseValor } = rules;
  if (freeOfPisCofins.has(cst) || !Number(aliquota)) return { ...rules, aliquota: 0, baseValor: 0, valor: 0 };
  const on = calculoManualBc ? toCents(baseValor) : base;
  return { ...rules, baseValor: fromCents(on), valor: fromCents(percentOf(on, aliquota)) };
}

/** The state's IBS, the city's, or the CBS: by the rate in percent, or in reais for each unit where one was typed. */
function reformTax(
  { aliquota = 0, aliquotaProporcional, reducao, diferimento, devolucaoTributos }: ReformTax,
  base: Cents,
  quantity: Decimal,
): ReformTax {
  const percentual = Number(reducao?.percentual ?? 0);
  const whole = Number(aliquotaProporcional)
    ? toCents(multiply(aliquotaProporcional, quantity))
    : percentOf(base, aliquota);
  const percentualEfetivo = round(Number(aliquota) * (1 - percentual / 100), 4);
  const cents = Number(aliquotaProporcional) ? reduced(whole, percentual) : percentOf(base, percentualEfetivo);
  const later = percentOf(cents, diferimento?.percentual);
  // What the buyer gets back was told as a share or as an amount.
  const back = Number(devolucaoTributos?.percentual)
    ? percentOf(cents - later, devolucaoTributos!.percentual)
    : Math.min(cents - later, toCents(devolucaoTributos?.valor));
  return {
    aliquota,
    ...(Number(aliquotaProporcional) && { aliquotaProporcional }),
    valor: fromCents(cents - later - back),
    ...(percentual && { reducao: { percentual, percentualEfetivo, valor: fromCents(whole - cents) } }),
    ...(Number(diferimento?.percentual) && { diferimento: { ...diferimento, valor: fromCents(later) } }),
    ...(back && { devolucaoTributos: { ...devolucaoTributos, valor: fromCents(back) } }),
  };
}

/** Of a fuel that is charged once, by the unit: what is owed now, or what was paid before it came here. */
function reformOfFuel(
  { cClassTrib, aliquotasManuais, ...rules }: ImpostoIbsCbsJson,
  published: FuelReform | undefined,
  quantity: Decimal,
): ImpostoIbsCbsJson {
  const typed = (name: "ibsUf" | "ibsMunicipio" | "cbs") => Number(rules[name]?.aliquotaProporcional ?? 0);
  const rates = aliquotasManuais
    ? { ibsUf: typed("ibsUf"), ibsMunicipio: typed("ibsMunicipio"), cbs: typed("cbs") }
    : { ibsUf: published?.ibs ?? 0, ibsMunicipio: 0, cbs: published?.cbs ?? 0 };
  const isPaid = cClassTrib === FUEL_PAID;
  const part = (rate: number): ReformTax => ({
    aliquotaProporcional: rate,
    valor: isPaid ? 0 : multiply(rate, quantity),
  });
  const amounts = {
    valorIbs: sum([multiply(rates.ibsUf, quantity), multiply(rates.ibsMunicipio, quantity)]),
    valorCbs: multiply(rates.cbs, quantity),
  };
  return {
    cst: cClassTrib?.slice(0, 3),
    cClassTrib,
    ...(aliquotasManuais && { aliquotasManuais }),
    baseValor: 0,
    valorIbs: isPaid ? 0 : amounts.valorIbs,
    ...((amounts.valorIbs || amounts.valorCbs) && {
      ibsUf: part(rates.ibsUf),
      ibsMunicipio: part(rates.ibsMunicipio),
      cbs: part(rates.cbs),
      monofasia: isPaid ? { monofasiaRet: amounts } : { monofasiaPadrao: amounts },
    }),
  };
}

function reformOf(
  rules: ImpostoIbsCbsJson,
  base: Cents,
  rates: ReformRates,
  { item, fuelReform }: TaxCase,
): ImpostoIbsCbsJson {
  const quantidade = taxedUnits(item);
  const { cClassTrib = "", aliquotasManuais, credPresIbs, credPresCbs, creditoPresumidoCodigo } = rules;
  if (cClassTrib === FUEL || cClassTrib === FUEL_PAID) return reformOfFuel(rules, fuelReform, quantidade);
  const cst = cClassTrib.slice(0, 3);
  const found = classificationOf(cClassTrib);
  if (!found?.exigeTributacao) return { cst, cClassTrib, baseValor: 0, valorIbs: 0 };
  const part = (name: "ibsUf" | "ibsMunicipio" | "cbs", percentual = 0) => {
    const { diferimento, devolucaoTributos } = rules[name] ?? {};
    return reformTax(
      aliquotasManuais
        ? (rules[name] ?? {})
        : { aliquota: rates[name] ?? 0, reducao: { percentual }, diferimento, devolucaoTributos },
      base,
      quantidade,
    );
  };
  const ibsUf = part("ibsUf", found.reducaoIbs as number);
  const ibsMunicipio = part("ibsMunicipio", found.reducaoIbs as number);
  const cbs = part("cbs", found.reducaoCbs as number);
  const valorIbs = fromCents(toCents(ibsUf.valor) + toCents(ibsMunicipio.valor));
  const credit = (told: typeof credPresIbs) =>
    Number(told?.percentual) ? { ...told, valor: fromCents(percentOf(base, told!.percentual)) } : undefined;
  return {
    cst,
    cClassTrib,
    ...(aliquotasManuais && { aliquotasManuais }),
    baseValor: fromCents(base),
    valorIbs,
    ibsUf,
    ibsMunicipio,
    cbs,
    ...(creditoPresumidoCodigo && {
      creditoPresumidoCodigo,
      credPresIbs: credit(credPresIbs),
      credPresCbs: credit(credPresCbs),
    }),
  };
}

/** What goods that harm people or nature cost on top, in percent and by the unit. */
function selectiveOf(is: ImpostoIsJson, base: Cents, item: TaxedItem): ImpostoIsJson {
  const quantidadeTributada = Number(is.quantidadeTributada || taxedUnits(item));
  const valor = percentOf(base, is.aliquota) + toCents(multiply(is.aliquotaEspecifica, quantidadeTributada));
  return { ...is, quantidadeTributada, baseValor: fromCents(base), valor: fromCents(valor) };
}

/** CST of goods that pay the selective tax in full. */
const SELECTIVE = "000";
const lacksRate = ({ cstIs, aliquota, aliquotaEspecifica }: ImpostoIsJson): boolean =>
  cstIs === SELECTIVE && !Number(aliquota) && !Number(aliquotaEspecifica);

function burden(value: Cents, origem: string | undefined, ncm: NonNullable<TaxCase["ncm"]>): AliquotasNacionaisJson {
  const aliquotaFederal = Number((isImported(origem) ? ncm.aliquotaFederalImportados : ncm.aliquotaFederal) ?? 0);
  const aliquotaEstadual = Number(ncm.aliquotaEstadual ?? 0);
  const aliquotaMunicipal = Number(ncm.aliquotaMunicipal ?? 0);
  const of = (rate: number) => fromCents(percentOf(value, rate));
  return {
    aliquotaFederal,
    aliquotaEstadual,
    aliquotaMunicipal,
    tributoFederal: of(aliquotaFederal),
    tributoEstadual: of(aliquotaEstadual),
    tributoMunicipal: of(aliquotaMunicipal),
  };
}

/** A typed ICMS without a code has the profile's; that of a fuel which is no longer taxed as one has the usual code. */
function coded(typed: ImpostoIcmsJson, own: ImpostoIcmsJson = {}, { issuer, buyer }: TaxCase): ImpostoIcmsJson {
  if (typed.cst) return typed;
  if (!fuelCodes[own.cst ?? ""]) return { ...typed, cst: own.cst, aliquota: typed.aliquota || own.aliquota };
  return regimeOf(issuer.regime) === "NORMAL"
    ? { ...typed, cst: "00", aliquota: typed.aliquota || standardRate(issuer.uf, buyer.uf || issuer.uf, typed.origem) }
    : { ...typed, cst: "102" };
}

export function itemTaxes(given: TaxCase): ItemTaxes {
  const { date, soldOn = date, issuer, item, ncm } = given;
  const value =
    lineTotal(item.valorUnitario, item.quantidade) -
    toCents(item.descontoRateado) +
    toCents(item.valorFrete) +
    toCents(item.valorSeguro) +
    toCents(item.valorOutrasDespesas);
  const base = value + lineTotal(item.adicionalTributado, item.quantidade);
  const typed = item.impostos?.manual ? item.impostos : undefined;
  const own = rulesOf(given);
  const rules: ImpostosJson = typed
    ? { ...own, ...typed, icms: typed.icms ? coded(typed.icms, own.icms, given) : own.icms }
    : own;

  const ipi = given.isWithoutIpi ? undefined : ipiOf(rules.ipi, base, given.isEntry);
  const ipiCents = toCents(ipi?.valor);
  const icms = icmsOf(rules.icms ?? {}, base, ipiCents, given);
  const withoutIcms = base - toCents(icms.valor);
  const is = item.impostos?.is?.cstIs ? selectiveOf(item.impostos.is, base, item) : typed?.is;
  const impostos: ImpostosJson = { ...(typed && { manual: true }), ...(is && { is }), icms, ...(ipi && { ipi }) };

  let withoutTaxes = withoutIcms - toCents(icms.interestadualValorDestino) - toCents(icms.interestadualFcpValor);
  // What was sold with them bears the same IBS and CBS on its way back, though the note no longer has a place for them.
  if (soldOn < PIS_COFINS_END) {
    const [pis, cofins] = [rules.pis, rules.cofins].map((one) => contribution(one, withoutIcms));
    if (date < PIS_COFINS_END) Object.assign(impostos, { pis, cofins });
    withoutTaxes -= toCents(pis!.valor) + toCents(cofins!.valor);
  }

  const faltas = is && date >= SELECTIVE_START && lacksRate(is) ? [MISSING_SELECTIVE] : [];
  const rates = given.rates ?? reformRates(date);
  const isObliged = regimeOf(issuer.regime) === "NORMAL";
  if (rates && (isObliged || issuer.destacaIbsCbs)) {
    const reform = reformOf(rules.ibsCbs ?? {}, withoutTaxes + toCents(is?.valor), rates, given);
    const isFuel = reform.cClassTrib === FUEL;
    const isUnknown = !isFuel && rates.cbs === undefined && reform.baseValor && !reform.aliquotasManuais;
    // While the year's CBS rate is unknown, issuers who show IBS and CBS voluntarily leave them out.
    if (isObliged || !isUnknown) impostos.ibsCbs = reform;
    if (isObliged && isUnknown)
      faltas.push(
        `${missingCbs(date)} Enquanto isso, a nota sai com a alíquota que você informar no item, em "IBS e CBS".`,
      );
    // During the trial year missing fuel rates are no obstacle.
    if (isObliged && isFuel && !reform.monofasia && date >= PIS_COFINS_END) faltas.push(missingFuel(date));
  }
  if (ncm) impostos.aliquotasNacionais = burden(value, icms.origem, ncm);
  const total = value + ipiCents + toCents(icms.stValor) + toCents(icms.stFcpValor);
  return { impostos, valor: fromCents(value), total: fromCents(total), faltas };
}
