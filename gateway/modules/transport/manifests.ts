/** Manifests: all changes are completed and stored here. */
import { CteSchema } from "#schema/cte/cte_pb.js";
import { MdfeSchema, type MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { round, sum, type Decimal } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { openManifest } from "../../../src/modules/transport/shared/manifestFields.ts";
import { documentsOf } from "../../../src/modules/transport/shared/authorityRules.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId, type Records } from "../../core/records.ts";

export const manifests = (context: Context): Records<typeof MdfeSchema> => context.records(MdfeSchema);
export const labelOf = ({ numero }: MdfeJson): string => `MDF-e${numero ? ` ${numero}` : ""}`;

/**
 * Lets the call pass only while openManifest accepts the manifest's situacao, and throws
 * otherwise. Callers run it on the stored record, not on the one that was sent, since a caller
 * could send any state.
 */
export function demandOpen(mdfe: MdfeJson): void {
  if (!openManifest(mdfe.situacao))
    throw invalid(`O ${labelOf(mdfe)} está ${mdfe.situacao} e não pode mais ser alterado.`);
}

const TON = "02";

/** Adds weights, which may have more decimals than money. */
const totalOf = (weights: readonly Decimal[]) =>
  weights.reduce<number>((total, weight) => total + Number(weight ?? 0), 0);

/** The total value and weight of the linked documents, and which of them are missing here. */
function totalsOf(
  context: Context,
  mdfe: MdfeJson,
): Pick<MdfeJson, "valorCarga" | "pesoBrutoTotal" | "documentosSemCadastro"> {
  // The keys must already be reduced to digits, because the lookups below compare them exactly.
  // That is why completed cleans the rows before it calls this.
  const { nfes, ctes } = documentsOf(mdfe);
  const notes = nfes.map((chave) => {
    const note = context.records(NfeSchema).first({ match: { chave } });
    // The note's own gross weight wins. If it is missing or zero, the weights of the volumes are
    // added, so volumes of 30 and 7.5 give 37.5. Without a note, found stays empty, and that marks
    // the key as unknown further down.
    return {
      chave,
      found: note && {
        value: note.total,
        weight: Number(note.transpPesoBruto) || totalOf((note.volumes ?? []).map(({ pesoBruto }) => pesoBruto)),
      },
    };
  });
  // Ladings bring their own total weight, so there is no second source to fall back on as with the
  // volumes of a note.
  const ladings = ctes.map((chave) => {
    const lading = context.records(CteSchema).first({ match: { chave } });
    return { chave, found: lading && { value: lading.valorCarga, weight: lading.pesoTotal } };
  });
  const all = [...notes, ...ladings];
  // A document that is not on file has no weight, which totalOf counts as 0. It doesn't stop the
  // sum, but it is listed in documentosSemCadastro.
  const weight = totalOf(all.map(({ found }) => found?.weight));
  const value = sum(all.map(({ found }) => found?.value));
  const unidadeMedida = mdfe.codigoUnidade === TON ? "TON" : "KG";
  // Weights are summed in kilograms and divided by 1000 for tonnes, so 82.5 becomes 0.0825. Four
  // decimals are kept because two would turn that into 0.08. A sum of zero falls back to what the
  // form holds, for the value as well as the weight.
  return {
    // Keep the typed weight if the notes have none.
    valorCarga: value || mdfe.valorCarga,
    pesoBrutoTotal: round(mdfe.codigoUnidade === TON ? weight / 1000 : weight, 4) || mdfe.pesoBrutoTotal,
    documentosSemCadastro: all
      .filter(({ found }) => !found)
      .map(({ chave }) => ({ chaveAcesso: chave, valor: 0, unidadeMedida })),
  };
}

/**
 * Gives an id to rows that have none and keeps the others, so a row can be recognised again on a
 * later change. A missing list becomes an empty one.
 */
const numbered = <Row extends { id?: string }>(rows: readonly Row[] = []): Row[] =>
  rows.map((row) => ({ ...row, id: row.id || newId() }));
/** Stores only the digits of keys, so that documents can be found. */
const withKeys = <Row extends { id?: string; chave?: string }>(rows: readonly Row[] = []): Row[] =>
  numbered(rows).map((row) => ({ ...row, chave: cleanKey(row.chave) || row.chave }));

/**
 * Works on a copy and stores nothing; make and change in mdfe.rules.ts pass the result on to the
 * records. Rows get ids, and plates, CPFs and keys get one spelling.
 */
export function completed(context: Context, mdfe: MdfeJson): MdfeJson {
  const next: MdfeJson = {
    ...mdfe,
    rodoviario: mdfe.rodoviario && { ...mdfe.rodoviario, tracaoPlaca: mdfe.rodoviario.tracaoPlaca?.toUpperCase() },
    rodoviarioReboques: numbered(mdfe.rodoviarioReboques).map((trailer) => ({
      ...trailer,
      tracaoPlaca: trailer.tracaoPlaca?.toUpperCase(),
    })),
    condutores: numbered(mdfe.condutores).map((driver) => ({ ...driver, cpf: onlyNumber(driver.cpf) })),
    carregamentos: numbered(mdfe.carregamentos),
    percursos: numbered(mdfe.percursos),
    descarregamentos: numbered(mdfe.descarregamentos).map((place) => ({
      ...place,
      nfes: withKeys(place.nfes),
      ctes: withKeys(place.ctes),
    })),
    pagamento: mdfe.pagamento && {
      ...mdfe.pagamento,
      componentesPagamento: numbered(mdfe.pagamento.componentesPagamento),
    },
  };
  // Totals come last and are taken from next, whose keys are clean already. If the manifest
  // doesn't ask for totals from its notes, the typed value and weight stay, and the list of
  // unknown documents is emptied so that no old entries remain.
  return { ...next, ...(next.calculaTotalBaseadoNotas ? totalsOf(context, next) : { documentosSemCadastro: [] }) };
}

/**
 * Writes in whatever state the manifest is, so a caller that changes the form has to run
 * demandOpen first. The id must be set.
 */
export const keepManifest = (context: Context, mdfe: MdfeJson): MdfeJson => manifests(context).update(mdfe.id!, mdfe);
