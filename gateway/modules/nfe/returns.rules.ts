/** Notes for returns, and full notes (NF-e) that replace consumer notes (NFC-e). */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { NfceService, NfeEntradaService, NfeService } from "#schema/nfe/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { replacementsOf } from "../stock/shared/whereabouts.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { goodsBack } from "./shared/bearing.ts";
import { beforeCancellingNote, demandNoCancellation } from "./shared/cancellation.ts";
import { issuerOf } from "./shared/issuer.ts";
import { labelOf, makeNote, noteOf, notes, wayOut } from "./shared/notes.ts";
import { REPLACEMENT_CFOP } from "./shared/replacement.ts";
import { leftToOwner, returnByNotes, situationBack } from "./shared/returns.ts";

for (const { method } of [NfeService, NfceService, NfeEntradaService]) {
  rule(method.gerarDevolucao, (request, context) => ({ nfe: returnByNotes(context, request) }));
  rule(method.itensParaDevolver, ({ ids = [] }, context) => ({
    itens: ids.flatMap((id) => {
      const note = notes(context).get(id);
      const left = leftToOwner(context, note);
      return (note.produtos ?? []).map(({ id: item = "", codigo, produtoNomeNfe, valorUnitario, quantidade, un }) => ({
        id: item,
        codigo,
        produtoNomeNfe,
        valorUnitario,
        quantidade,
        un,
        quantidadeDevolver: Math.max(0, left.get(item)!),
      }));
    }),
  }));
}

function buyerOf(context: Context, cpfCnpj: string, sources: NfeJson[]): NfePessoaJson {
  const person = cpfCnpj ? context.records(PersonSchema).first({ match: { cpfCnpj } }) : undefined;
  const named = sources.find(({ pessoa }) => pessoa?.cpfCnpj)?.pessoa;
  if (!person && !named) throw invalid("Escolha o cliente da NF-e.", "pessoaCpfCnpj");
  return person ? recipientFrom(person) : named!;
}

/** The full note that replaces a consumer note. */
const replacementOf = (context: Context, note: NfeJson): NfeJson | undefined => replacementsOf(context, [note])[0];

beforeCancellingNote((context, note) => {
  const full = note.tipo === "nfce" ? replacementOf(context, note) : undefined;
  if (full)
    throw invalid(
      `A ${labelOf(note)} tem uma NF-e de reimpressão (${labelOf(full)}, ${full.situacao}). ${wayOut(full)}`,
    );
});

/** The item at the price that was paid: its share of the consumer note's discount and surcharges becomes its own. */
function asPaid(item: NfeProdutoJson, isSimples: boolean): NfeProdutoJson {
  const { icms = {}, ibsCbs = {}, ...impostos } = item.impostos ?? {};
  const cst = situationBack(icms.cst, isSimples);
  return {
    ...item,
    id: newId(),
    // Links both items, so that returns of either are counted once.
    referenciaId: item.id,
    vendaItemId: "",
    cfop: REPLACEMENT_CFOP,
    descontoValor: item.descontoRateado,
    descontoPercentual: 0,
    freteManual: true,
    seguroManual: true,
    outrasDespesasManual: true,
    // What was sold under another regime states the taxes of that time.
    ...(icms.cst && icms.cst !== cst && { impostos: { ...impostos, manual: true, icms: { ...icms, cst }, ibsCbs } }),
  };
}

rule(NfceService.method.gerarReimpressao, ({ ids = [], pessoaCpfCnpj }, context) =>
  context.transaction(() => {
    const sources = [...new Set(ids)].map((id) => noteOf(context, id, "nfce"));
    if (!sources.length)
      throw invalid("É necessário inserir ao menos um registro para poder utilizar esta função.", "ids");
    const buyer = onlyCpfCnpj(pessoaCpfCnpj);
    for (const source of sources) {
      const { numero, situacao, pessoa } = source;
      if (situacao !== "AUTORIZADA") throw invalid(`A NFC-e ${numero} está ${situacao}.`, "ids");
      demandNoCancellation(context, source);
      const own = onlyCpfCnpj(pessoa?.cpfCnpj);
      if (own && buyer && own !== buyer) throw invalid(`A NFC-e ${numero} é de outro cliente.`, "ids");
      if (replacementOf(context, source)) throw invalid(`A NFC-e ${numero} já tem uma NF-e de reimpressão.`, "ids");
      const back = goodsBack(context, source);
      if (back) throw invalid(back, "ids");
    }
    const person = buyerOf(context, buyer, sources);
    const isSimples = issuerOf(context).regime !== "NORMAL";
    const nfe = makeNote(context, "nfe", {
      reimpressao: true,
      presenca: "1",
      naturezaOperacao: "LANÇAMENTO RELATIVO A CUPOM FISCAL",
      pessoa: person,
      produtos: sources.flatMap(({ produtos = [] }) => produtos.map((item) => asPaid(item, isSimples))),
      referencias: sources.map(({ chave }) => ({ id: newId(), chave, createdAt: new Date().toISOString() })),
    });
    const paid = sum(sources.map(({ total }) => total));
    if (toCents(nfe.total) !== toCents(paid))
      throw invalid(
        `A NF-e somaria ${formataDinheiro(nfe.total)}, e as NFC-e somam ${formataDinheiro(paid)}. Confira a tributação dos produtos.`,
        "ids",
      );
    return { status: "ok", nfe };
  }),
);
