/** Own bills of lading in the ICMS book of a month: block D. */
import { CteSchema, type CteJson, type ParteJson } from "#schema/cte/cte_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import {
  foreignIcms,
  normalizaEnum,
  optionsTomadorServico,
  STATE,
  SUBSTITUTE,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import type { Context } from "../../core/context.ts";
import { amount, fileDay, type SpedFile } from "./spedFile.ts";

const money = (cents: Cents) => amount(fromCents(cents));

/** Who pays, by the layout: sender, receiver, or somebody else. */
const payers: Record<string, string> = { Remetente: "0", Destinatário: "1" };

/**
 * Gives a party of the document the field names of a note's person, so both kinds go through the
 * same partner code. A missing city code becomes empty text, not "undefined", which would pass for
 * a real code in addPartners.
 */
const partnerFrom = ({ id, nome, documento, ie, endereco, numero, bairro, cidadeCodigo, uf }: ParteJson) => ({
  id,
  nome,
  cpfCnpj: documento,
  ie,
  endEndereco: endereco,
  endNumero: numero,
  endBairro: bairro,
  endCidadeCod: String(cidadeCodigo || ""),
  endUf: uf,
});

/** The payer with his address, from the document or else from the register. */
function payerOf(context: Context, cte: CteJson): NfePessoaJson {
  const { tomador = {}, remetente, destinatario, expedidor, recebedor } = cte;
  // The payer is matched by document number, because the parties carry the address. If two parties
  // share the number, the first in this order is taken.
  const party = [remetente, destinatario, expedidor, recebedor].find((one) => one?.documento === tomador.documento);
  if (party) return partnerFrom(party);
  const person = tomador.id ? context.records(PersonSchema).find(tomador.id) : undefined;
  return person ? recipientFrom(person) : { nome: tomador.nome, cpfCnpj: tomador.documento, ie: tomador.ie };
}

/** What the freight owes here. Where the tax was withheld before, is owed to another state, or there is none, this is nothing. */
function taxOf(cte: CteJson, isSimples: boolean, uf: string) {
  const { valorPrestacao, icmsCst = "", icmsVBc, icmsVIcms, icmsPIcms } = cte;
  const value = toCents(valorPrestacao);
  const elsewhere = isSimples ? "" : foreignIcms(cte, uf);
  // All amounts below hang on this: the freight must be taxed here, with one of these three codes
  // and an ICMS above zero. Otherwise rate, base and tax are all 0, even if the document shows
  // values.
  const isTaxed = !isSimples && !elsewhere && ["00", "20", "90"].includes(icmsCst) && toCents(icmsVIcms) > 0;
  // Amounts are in cents. With code "20", a value of 1000.00 and a base of 800.00 give a reduction
  // of 200.00. A freight owed to another state goes out as "090" with no tax.
  return {
    value,
    elsewhere,
    code: `0${isSimples || elsewhere ? "90" : icmsCst || "90"}`,
    rate: isTaxed ? icmsPIcms : 0,
    base: isTaxed ? toCents(icmsVBc) : 0,
    tax: isTaxed ? toCents(icmsVIcms) : 0,
    reduction: isTaxed && icmsCst === "20" ? value - toCents(icmsVBc) : 0,
    untaxed: ["40", "41", "51"].includes(icmsCst) ? value : 0,
  };
}

interface Freights {
  count: number;
  debits: Cents;
  /** Numbers of those that stand for an earlier one, whose tax is taken back by an adjustment. */
  substitutes: number[];
  /** Those whose tax is owed to the state in which they began, as "10 (SP, R$ 90,00)". */
  elsewhere: string[];
}

/**
 * Writes a D100 for each freight, followed at once by its D190 unless it was cancelled, so the
 * pairs stay together in block D. The totals are only returned: the caller has to add them to its
 * books before the balance.
 */
export function addFreights(
  context: Context,
  file: SpedFile,
  conditions: FilterConditionJson[],
  { isSimples, uf, partner }: { isSimples: boolean; uf: string; partner: (person: NfePessoaJson) => string },
): Freights {
  const freights: Freights = { count: 0, debits: 0, substitutes: [], elsewhere: [] };
  const match = { situacao: [STATE.authorised, STATE.cancelled] };
  for (const cte of context
    .records(CteSchema)
    .iterate({ match, conditions, orderBy: [{ fieldName: "dataEmissao" }] })) {
    const { chave, serie, numero = 0, tipoCte = 1, tomador, documentosReferenciados = [] } = cte;
    const { model } = noteKinds.cte;
    // Counted before the test for cancellation, since a cancelled freight also gets a record.
    freights.count++;
    if (cte.situacao === STATE.cancelled) {
      // Only what identifies the document is filled in. The 15 empty fields bring the record to
      // the same 24 values as the full one below.
      file.add("D100", "1", "0", "", model, "02", serie, "", numero, chave, ...Array<string>(15).fill(""));
      continue;
    }
    const { value, code, rate, base, tax, reduction, untaxed, elsewhere } = taxOf(cte, isSimples, uf);
    const payer = normalizaEnum(tomador?.servico, optionsTomadorServico);
    // The document's types start at 1 and the layout's at 0, hence the subtraction. Types above 1
    // also give the key of the earlier document of the same model. The value appears twice because
    // the discount between them is zero.
    file.add(
      "D100",
      "1",
      "0",
      partner(payerOf(context, cte)),
      model,
      "00",
      serie,
      "",
      numero,
      chave,
      fileDay(dayOf(cte.dataEmissao!)),
      "",
      Math.max(0, tipoCte - 1),
      tipoCte > 1 ? documentosReferenciados.find(({ modelo }) => modelo === model)?.chave : "",
      money(value),
      "0,00",
      payers[optionsTomadorServico.find((option) => option.value === payer)?.text ?? ""] ?? "2",
      money(value),
      money(base),
      money(tax),
      money(untaxed),
      "",
      "",
      cte.municipioInicioCodigo,
      cte.municipioFimCodigo,
    );
    // One line is enough, as a freight has a single tax code, CFOP and rate.
    file.add(
      "D190",
      code,
      onlyNumber(cte.cfop),
      amount(rate),
      money(value),
      money(base),
      money(tax),
      money(reduction),
      "",
    );
    freights.debits += tax;
    // Shows the ICMS from the document itself, because `tax` is 0 for these freights.
    if (elsewhere) freights.elsewhere.push(`${numero} (${elsewhere}, ${formataDinheiro(cte.icmsVIcms)})`);
    // Only reported: its own tax is already in the debits, and nothing is subtracted here for the
    // one it replaces.
    if (tipoCte === SUBSTITUTE) freights.substitutes.push(numero);
  }
  return freights;
}
