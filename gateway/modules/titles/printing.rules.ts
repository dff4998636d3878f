/** Prints receipts, duplicatas and reports of titles. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { isSameCurrency } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { payerNow } from "../people/shared/corrections.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { reportOrg } from "../reports/shared/sources.ts";
import { isBooked, isReturn } from "./shared/debt.ts";
import { titleFilter } from "./shared/queries.ts";
import { receiptData } from "./receipts.ts";
import { readTitles } from "./rights.ts";
import { lettersBought } from "./shared/soldLetters.ts";
import { gatheredParts, replacementText } from "./shared/successors.ts";
import { capital, titleLabel } from "./shared/titles.ts";

/** What was gathered or renegotiated counts as settled, though only the title in its place tells whether it is paid. */
function demandStanding(context: Context, title: ContasJson, paper: string): void {
  // Both marks are needed: a title with only one of them passes without an error, so the caller
  // still has to do its own checks.
  if (title.baixadoSistema && title.faturaId)
    throw invalid(
      `${capital(titleLabel(title))} ${replacementText(context, title)}. Imprima ${paper} dessa outra conta.`,
      "ids",
    );
}

/** The payments for a receipt. A title without payments gets none. */
function paymentsOf(context: Context, title: ContasJson, paymentId: string): PagamentoJson[] {
  // An empty paymentId lets through every booked payment that is not a return; a given one narrows
  // these to that payment, so the id of a return finds nothing.
  const payments = (title.pagamentos ?? []).filter(
    (payment) => isBooked(payment) && !isReturn(payment) && (!paymentId || payment.id === paymentId),
  );
  // Has to run before the general error below. A title that was replaced by another would
  // otherwise be reported as not yet paid, and the user would not learn which title to print
  // instead.
  if (!payments.length) demandStanding(context, title, "o recibo");
  if (!payments.length) throw invalid(`Não há pagamento para o recibo: ${titleLabel(title)} ainda não foi paga.`);
  return payments;
}

// Makes a single receipt from one or more titles. Person, kind and currency are taken from the
// first title, which is why the checks refuse a list that differs in one of them.
rule(ContasService.method.imprimirRecibo, async ({ ids = [], pagamentoId = "" }, context) => {
  const list = readTitles(context, ids, "consulta");
  // There is a first title for sure, since readTitles throws when no id is left.
  const [first] = list;
  // The id goes before the name, so a title with a person id and one with only the same name count
  // as two people.
  const who = ({ pessoaId, pessoaNome }: ContasJson) => pessoaId || pessoaNome;
  if (list.some((title) => who(title) !== who(first) || title.tipo !== first.tipo))
    throw invalid("Um recibo vale para contas de uma só pessoa.");
  if (list.some(({ tipoMoeda }) => !isSameCurrency(tipoMoeda, first.tipoMoeda)))
    throw invalid("Um recibo vale para contas na mesma moeda.");
  // Payments whose cartaCreditoId is in this set are left out below, and so add nothing to the
  // amount or the date of the receipt.
  const letters = lettersBought(list);
  // The chosen payment counts only when a single title is printed; with several titles, all their
  // payments are taken. One title without a payment makes the whole call fail, as paymentsOf
  // throws.
  const payments = list
    .flatMap((title) => paymentsOf(context, title, list.length === 1 ? pagamentoId : ""))
    .filter(({ cartaCreditoId }) => !letters.has(cartaCreditoId));
  // The kind of title decides the wording and the type of receipt: "pag" gives "p", which
  // receiptData words as money paid by the organization.
  const [prefix, own] = first.tipo === "pag" ? ["PAG. CONTA Nº", "p"] : ["RECEB. CONTA Nº", "r"];
  // The date is that of the latest payment: the times are sorted as text and the last one is
  // taken, which needs them all in the same ISO form.
  const recibo = receiptData(context, {
    tipo: own,
    ...payerNow(context, first),
    valor: sum(payments.map(({ valor }) => valor)),
    referente: list
      .map(({ numDocumento, numero, descricao }) => `${prefix} ${numDocumento || numero} (${descricao})`)
      .join(", "),
    dataHoraRegistro: payments
      .map(({ dataHora = "" }) => dataHora)
      .sort()
      .at(-1),
    tipoMoeda: first.tipoMoeda,
  });
  return { response: await reportAnswer(context, { modulo: "contas_recibo", data: { recibos: [recibo] } }) };
});

rule(ContasService.method.duplicata, async ({ ids = [], tipoRelatorio }, context) => {
  const list = readTitles(context, ids, "consulta");
  const org = reportOrg(context);
  if (list.some(({ tipo }) => tipo !== "rec")) throw invalid("Só contas a receber têm duplicata.");
  // One cancelled title refuses the whole print, and the message names the first one found.
  const cancelled = list.find(({ situacao }) => situacao === "CANCELADO");
  if (cancelled) throw invalid(`Ninguém deve mais o valor: ${titleLabel(cancelled)} foi cancelada.`, "ids");
  for (const title of list) demandStanding(context, title, "a duplicata");
  // Sort by due date, in whatever order the user selected them.
  const duplicatas = list
    .toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!) || a.numero! - b.numero!)
    .map((title) => {
      // A title without a person id, or a person without an address, leaves this undefined and the
      // address line empty. Of several addresses the first is printed.
      const [address] = (title.pessoaId && context.records(PersonSchema).find(title.pessoaId)?.address) || [];
      // The fields of payerNow are spread after those of the title and win over them where names
      // are equal. A title that is QUITADO must have dataHoraQuitacao, as the day is read from it
      // unchecked.
      return {
        empresa: org.name,
        empresaCnpj: org.cpfCnpj,
        numero: title.numero,
        documento: title.numDocumento || title.parcela || "—",
        emissao: title.createdAt,
        vencimento: title.vencimento,
        valor: title.valor,
        quitacao: title.situacao === "QUITADO" ? `Paga em ${dayText(dayOf(title.dataHoraQuitacao!))}` : "",
        tipoMoeda: title.tipoMoeda,
        partes: gatheredParts(context, title),
        ...payerNow(context, title),
        endereco: address
          ? [address.address, address.number, address.neighborhood, address.city, address.state]
              .filter(Boolean)
              .join(", ")
          : "",
      };
    });
  return {
    response: await reportAnswer(context, { modulo: "contas_duplicata", name: tipoRelatorio, data: { duplicatas } }),
  };
});

rule(ContasService.method.report, async ({ type, tipoRelatorio, listContasRequest = {} }, context) => {
  // The type of the call wins over the tipo in the filter, and without either the report is about
  // receivables.
  const tipo = type === "TIPO_PAGAR" ? "pag" : type === "TIPO_RECEBER" ? "rec" : (listContasRequest.tipo ?? "rec");
  // The resolved tipo is put in last, so that the filter and the report module chosen below agree
  // on the kind.
  const filter = titleFilter(context, { ...listContasRequest, tipo });
  return {
    response: await reportAnswer(context, { modulo: `contas_${tipo}_relatorios`, name: tipoRelatorio, filter }),
  };
});
