/** What an editor says about the note before anybody sends it. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { formataDinheiro } from "@/core/format/numbers";
import { dayOf, today } from "@/core/money/days";
import { fromCents, toCents } from "@/core/money/money";
import { isBilledBefore, paperNature, paperText } from "@/modules/nfe/shared/codes";
import { noteKind } from "@/modules/nfe/shared/noteKinds";
import { owedNowhere } from "@/modules/nfe/shared/owedNowhere";
import { redoesItems } from "@/modules/nfe/shared/redoneItems";
import { buysGoods, codesNamed, operationOf, sellsGoods } from "@/modules/tax/shared/cfops";

export function itensNoSentidoContrario({ tipo, tipoOperacao, produtos = [] }: NfeJson): string {
  if (tipo !== "nfe" || !tipoOperacao) return "";
  const isEntry = tipoOperacao === "e";
  const wrong = produtos.filter(({ cfop = "" }) => (isEntry ? /^[56]/ : /^[12]/).test(cfop)).length;
  if (!wrong) return "";
  return (
    `${wrong} item(ns) estão com CFOP de ${isEntry ? "saída" : "entrada"} e a nota é de ${isEntry ? "ENTRADA" : "SAÍDA"}. ` +
    "Ao salvar, o CFOP e o CST de IPI desses itens serão ajustados para o tipo de operação da nota."
  );
}

export function duplicataMesmoDiaEmissaoMessage({ tipo, situacao, duplicatas = [], dataHoraEmissao }: NfeJson): string {
  if (tipo !== "nfe" || situacao !== "DIGITADA") return "";
  const issued = dataHoraEmissao ? dayOf(dataHoraEmissao) : today();
  return duplicatas.some(({ vencimento }) => vencimento && dayOf(vencimento) === issued)
    ? "Esta NF-e possui duplicata com vencimento na mesma data da emissão. A SEFAZ considera essa situação como pagamento à vista e rejeita a nota " +
        "com dados de cobrança. Para emitir, remova a duplicata ou altere o vencimento para uma data posterior. Rejeição 853."
    : "";
}

/** A supplier's note that brings no goods looks like a purchase. */
export function avisoSemMercadoria(note: NfeJson): string {
  const nature = noteKind(note.tipo).isIncoming ? paperNature(note) : "";
  return nature && paperText(nature);
}

/**
 * Items come with the code of their products' sale, also on a note that sends them somewhere for another reason, or bills what is delivered later.
 * `table`: all codes, once they are there.
 */
export function avisoCfopDeVenda(
  { tipo, tipoOperacao, finalidadeEmissao = "nor", naturezaOperacao, produtos = [] }: NfeJson,
  table: Parameters<typeof codesNamed>[1] = [],
): string {
  if (tipo !== "nfe" || tipoOperacao === "e" || finalidadeEmissao !== "nor") return "";
  const operation = operationOf(naturezaOperacao);
  const named = codesNamed(naturezaOperacao, table);
  const sale = produtos.find(
    ({ cfop = "" }) => sellsGoods(cfop) && !named.some((code) => code.slice(1) === cfop.slice(1)),
  );
  if (!sale || (!named.length && (!operation || operation === "venda"))) return "";
  const away = named.map((code) => sale.cfop![0] + code.slice(1)).slice(0, 3);
  return (
    `A natureza da operação é "${naturezaOperacao}", mas o CFOP ${sale.cfop} é de uma venda comum, que conta no faturamento e no estoque. ` +
    `Se não for, troque o CFOP dos itens${away.length ? `, como por ${away.join(" ou ")}` : ""}; se for, corrija a natureza.`
  );
}

/** Who issues no notes himself, such as a rural producer, sends no bill either: nothing reminds the company of what it owes him. */
export function avisoContaAPagar({ tipo, situacao, pessoa, valorIcms, ...note }: NfeJson): string {
  const { tipoOperacao, finalidadeEmissao = "nor", produtos } = note;
  const isPurchase = tipo === "nfe" && tipoOperacao === "e" && finalidadeEmissao === "nor";
  if (!isPurchase || situacao === "CANCELADA" || !produtos?.some(({ cfop }) => buysGoods(cfop))) return "";
  const seller = pessoa?.nome || "quem a vendeu";
  // The taxes are those of the product's sale, and few who write no notes have paid any.
  const credit = valorIcms
    ? ` Ela credita ${formataDinheiro(valorIcms)} de ICMS à empresa: confirme com o contador, porque a compra de produtor rural costuma ser isenta ou diferida.`
    : "";
  return `Esta nota traz a mercadoria ao estoque, mas não lança o que se deve a ${seller}: inclua a conta em Contas a pagar.${credit}`;
}

export function avisoContaAReceber({ tipo, situacao, pessoa, importada, ...note }: NfeJson): string {
  const { tipoOperacao, finalidadeEmissao = "nor", origens = [], produtos = [], duplicatas = [] } = note;
  const isSale =
    tipo === "nfe" &&
    tipoOperacao !== "e" &&
    ["nor", "com"].includes(finalidadeEmissao) &&
    !origens.length &&
    !importada;
  const isCharged = duplicatas.length > 0 || (produtos.some(({ cfop }) => sellsGoods(cfop)) && !isBilledBefore(note));
  const owed = toCents(note.total) - toCents(note.totalPago);
  if (!isSale || !isCharged || owed <= 0 || situacao === "CANCELADA") return "";
  return owedNowhere(fromCents(owed), pessoa?.nome);
}

export function confirmacaoOperacaoBr({ tipo, eventos = [] }: NfeJson): string {
  const event = noteKind(tipo).isIncoming ? eventos.find(({ codigo }) => codigo === "210200") : undefined;
  if (!event) return "";
  const time = event.dataHoraEvento || event.createdAt;
  return `Confirmação da operação registrada na SEFAZ${time ? ` em ${formatDatetime(time, "DD/MM/YYYY HH:mm:ss")}` : ""}${event.protocolo ? ` · protocolo ${event.protocolo}` : ""}`;
}

/** Whether saving the header makes the server write CFOP and taxes of all items anew. */
export function itensSeraoRefeitos(note: NfeJson, before: NfeJson, ownUf = ""): boolean {
  if (noteKind(note.tipo).isIncoming || !note.id || !before.id || !note.produtos?.length) return false;
  return redoesItems(note, before, ownUf);
}
