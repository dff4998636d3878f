/** The property of a service, and its lease, with reductions of the base for IBS and CBS. */
import type {
  Nfse_IBSCBS_ImovelJson as PropertyJson,
  Nfse_IBSCBS_Imovel_UnidadeJson as UnitJson,
  NfseJson,
} from "#schema/nfse/nfse_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, percentOf, proportion, sum, toCents, type Cents } from "../../../src/core/money/money.ts";

/** National service codes for leases of properties. */
const LEASE = /^9903/;
export function hasLease({ locacao = {} }: PropertyJson): boolean {
  const {
    percentualCopropriedade,
    valorTotalOperacao,
    descontoIncondicionalTotal,
    descontoCondicionalTotal,
    dataVencimentoOriginal,
  } = locacao;
  return (
    [percentualCopropriedade, valorTotalOperacao, descontoIncondicionalTotal, descontoCondicionalTotal].some((value) =>
      Number(value),
    ) || Boolean(dataVencimentoOriginal)
  );
}
export const isLease = ({ servicos, ibscbs }: NfseJson): boolean =>
  hasLease(ibscbs?.imovel ?? {}) || LEASE.test(servicos?.[0]?.codigoTributacaoNacional ?? "");

export const isIdentified = ({
  inscImobFisc,
  cCib,
  endereco,
}: Pick<UnitJson, "inscImobFisc" | "cCib" | "endereco">): boolean =>
  Boolean(inscImobFisc || cCib || endereco?.logradouro);

/** The units of a property; without any, the property itself counts as one. */
export function unitsOf({ inscImobFisc, cCib, endereco, unidades = [] }: PropertyJson): UnitJson[] {
  const own: UnitJson = { inscImobFisc, cCib, endereco };
  if (!unidades.length) return isIdentified(own) ? [own] : [];
  return unidades.map((unit) => (isIdentified(unit) ? unit : { ...own, ajustesBc: unit.ajustesBc }));
}

export const cityOfProperty = ({ codigoMunicipio, endereco }: PropertyJson): string =>
  codigoMunicipio || endereco?.codigoMunicipio || "";

export interface Lease {
  /** The company's share of the property, in percent. */
  share: number;
  /** Total for all owners. */
  total: Cents;
  discount: Cents;
  conditional: Cents;
}

/** The whole lease. Missing values are calculated from the note, which has the company's share only. */
export function leaseOf(note: NfseJson): Lease {
  const { percentualCopropriedade, valorTotalOperacao, descontoIncondicionalTotal, descontoCondicionalTotal } =
    note.ibscbs?.imovel?.locacao ?? {};
  const share = Number(percentualCopropriedade) || 100;
  const whole = (typed: unknown, part: unknown) =>
    toCents(typed as number) || proportion(toCents(part as number), 100, share);
  return {
    share,
    total: whole(valorTotalOperacao, note.subtotal),
    discount: whole(descontoIncondicionalTotal, note.descontoIncondicional),
    conditional: whole(descontoCondicionalTotal, note.descontoCondicional),
  };
}

/** Parts of a rent without IBS and CBS: condominium, property tax, and money that only passes through. */
export function untaxedByReform({ ibscbs = {} }: NfseJson): Cents {
  const { imovel = {}, valores } = ibscbs;
  const adjusted = toCents(
    sum((imovel.unidades ?? []).flatMap(({ ajustesBc = [] }) => ajustesBc.map(({ valor }) => valor))),
  );
  const passed = toCents(sum((valores?.gReeRepRes?.documentos ?? []).map(({ valor }) => valor)));
  return percentOf(adjusted, Number(imovel.locacao?.percentualCopropriedade) || 100) + passed;
}

const inReais = (cents: Cents) => formataDinheiro(fromCents(cents));

/** Errors in typed totals of a lease, which must match the company's share in the note. */
export function leaseFaults(note: NfseJson): string[] {
  const { valorTotalOperacao, descontoIncondicionalTotal, descontoCondicionalTotal } =
    note.ibscbs?.imovel?.locacao ?? {};
  const { share, total, discount, conditional } = leaseOf(note);
  const amounts = [
    [valorTotalOperacao, total, note.subtotal, "o valor total da locação", "os serviços da nota somam"],
    [
      descontoIncondicionalTotal,
      discount,
      note.descontoIncondicional,
      "o desconto total da locação",
      "o desconto da nota é de",
    ],
    [
      descontoCondicionalTotal,
      conditional,
      note.descontoCondicional,
      "o desconto condicional total da locação",
      "o desconto condicional da nota é de",
    ],
  ] as const;
  return amounts.flatMap(([typed, whole, part, name, own]) => {
    const expected = percentOf(whole, share);
    // Accept both rounding and truncation of the share.
    if (!toCents(typed) || Math.abs(expected - toCents(part)) <= 1) return [];
    return `Confira ${name}: a parte da empresa (${share}%) é de ${inReais(expected)}, e ${own} ${inReais(toCents(part))}.`;
  });
}
