/** A wallet with boletos in every state, three collection plans, and what they have sent. */
import { BillingSchema, type BillingStatusJson } from "#schema/billing/billing_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { BoletoSchema, type BoletoSituacaoJson } from "#schema/boleto/boleto_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { makeBoleto } from "../../../src/core/brazil/boleto.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import type { Sample } from "../../core/samples/samples.ts";

/**
 * The charges and boletos below are built from stored orders of type TIPO_CONTRACT. With none of
 * them, both loops run zero times and just the plans and the wallet are made.
 */
export const after = ["contracts"];
export const demoOnly = true;

/**
 * Taken in turn by index, so the seventh charge starts again with READ.
 */
const statuses: BillingStatusJson[] = [
  "BILLING_STATUS_READ",
  "BILLING_STATUS_DELIVERED",
  "BILLING_STATUS_SENT",
  "BILLING_STATUS_FAILED",
  "BILLING_STATUS_READ",
  "BILLING_STATUS_PAYMENT_CLAIMED",
];
/**
 * Eight places for up to sixteen boletos, so with enough contracts each place is used twice.
 * EMITIDO stands here twice and then comes out four times.
 */
const states: BoletoSituacaoJson[] = [
  "EMITIDO",
  "REMESSA_GERADA",
  "REGISTRADO",
  "PAGO",
  "BAIXADO",
  "CANCELADO",
  "REJEITADO",
  "EMITIDO",
];

const sample: Sample = (context, size) => {
  // Nothing is created for a smaller sample, not even the wallet.
  if (size !== "full") return;
  // A plan sends charges in the name of its owner.
  const keeper = context.users
    .list()
    .find(
      (user) =>
        user.orgs?.[context.orgId] &&
        new Context(context.store, { user, orgId: context.orgId }).can("vendas.contrato.altera"),
    );
  // The shared defaults come first and the plan's own fields are spread over them last. That order
  // lets the second and third plan replace SITUACAO_ATIVO with SITUACAO_INATIVO, and the third one
  // replace the agenda.
  const plans = [
    {
      name: "Mensalidades",
      tipoDocumento: "TIPO_CONTRACT",
      diasDeEnvio: [-3, 0, 5],
      canais: ["CANAL_EMAIL" as const],
      pularFimDeSemana: true,
      pularFeriados: true,
    },
    {
      name: "Contas a receber",
      tipoDocumento: "contareceber",
      startDays: 2,
      intervalDays: 5,
      maxBillings: 4,
      canais: ["CANAL_EMAIL" as const],
      situacao: "SITUACAO_INATIVO" as const,
    },
    {
      name: "Fechamento dos pedidos",
      tipoDocumento: "ped",
      agenda: "AGENDA_DIA_DO_MES" as const,
      diasDoMes: [10, 31],
      canais: ["CANAL_EMAIL" as const],
      situacao: "SITUACAO_INATIVO" as const,
    },
  ].map((plan) =>
    context.records(BillingPlanSchema).create({
      agenda: "AGENDA_RELATIVA",
      situacao: "SITUACAO_ATIVO",
      tipoGrupo: "TIPO_GRUPO_CLIENTE",
      destinatario: "DESTINATARIO_DOCUMENTO",
      hora: 10,
      userId: keeper?.id,
      userName: keeper?.name,
      ...plan,
    }),
  );
  // Newest first and at most 40. The charges use the whole list, the boletos its first 16.
  const cycles = context
    .records(PedidoSchema)
    .list({ match: { tipo: "TIPO_CONTRACT" }, orderBy: [{ fieldName: "createdAt", direction: "DESC" }], limit: 40 });
  cycles.forEach(({ id, numero, pessoa = {}, valorTotal, contract }, index) => {
    // Charges lie 20 hours apart: index 0 was made 20 hours ago, index 39 about 33 days ago.
    const createdAt = new Date(Date.now() - (index + 1) * 20 * 3_600_000).toISOString();
    const status = statuses[index % statuses.length]!;
    // Indexes 3, 7, 11 and so on go by WhatsApp and carry a phone number instead of an e-mail
    // address.
    const isMail = index % 4 !== 3;
    // At indexes 0, 3, 6 and so on the remainder is 0, and spreading 0 adds no fields, so these
    // charges have no plan. The history text uses the same remainder and must stay in step with
    // it.
    context.records(BillingSchema).create({
      status,
      originType: "TIPO_CONTRACT",
      originId: id,
      originNumber: String(numero),
      channel: isMail ? "email" : "whatsapp",
      value: Number(valorTotal),
      dueDate: contract?.dueDate,
      createdAt,
      contact: {
        id: pessoa.id,
        name: pessoa.nome?.slice(0, 80),
        documentNumber: pessoa.cpfCnpj,
        ...(isMail ? { email: pessoa.email } : { phone: pessoa.telefone }),
      },
      ...(index % 3 && { billingPlanId: plans[0]!.id, billingPlanName: plans[0]!.name }),
      history: [
        {
          id: newId(),
          status: "BILLING_STATUS_SENT",
          dateTime: createdAt,
          description: index % 3 ? "Enviada pelo plano Mensalidades" : "Enviada à mão",
        },
        ...(status === "BILLING_STATUS_FAILED"
          ? [{ id: newId(), status, dateTime: createdAt, description: "Caixa de entrada cheia." }]
          : []),
      ],
      ...(status === "BILLING_STATUS_PAYMENT_CLAIMED" && { paymentClaim: { claimedAt: createdAt } }),
    });
  });
  const wallet = context.records(CarteiraSchema).create({
    nome: "Itaú principal",
    banco: "341",
    agencia: "1234",
    conta: "56789",
    contaDigito: "0",
    convenio: "123456",
    numero: "109",
    multaPercentual: 2,
    jurosMesPercentual: 1,
    padrao: true,
  });
  const boletos = context.records(BoletoSchema);
  cycles.slice(0, 16).forEach(({ pessoa = {}, valorTotal, contract }, index) => {
    const situacao = states[index % states.length]!;
    // Asked for inside the loop, after the boleto before was stored, so that the next number takes
    // it into account.
    const numero = boletos.nextNumber("numero", {});
    // Due dates run from six days ago at index 0, over today at index 6, to nine days ahead at
    // index 15.
    const day = addDays(today(), index - 6);
    // The last argument has 6 + 12 + 4 + 3 = 25 digits. It repeats the wallet's convenio, agencia
    // and numero as literals, so a change to the wallet above has to be made here too.
    const { line, barcode } = makeBoleto(
      "341",
      day,
      toCents(valorTotal),
      `123456${String(numero).padStart(12, "0")}1234109`,
    );
    boletos.create({
      numero,
      nossoNumero: String(numero).padStart(12, "0"),
      situacao,
      origem: "AVULSO",
      pessoaId: pessoa.id,
      pessoaNome: pessoa.nome,
      pessoaCpfCnpj: pessoa.cpfCnpj,
      carteiraId: wallet.id,
      carteiraNome: wallet.nome,
      banco: "341",
      valor: Number(valorTotal),
      vencimento: startOf(day),
      emissao: startOf(addDays(day, -12)),
      linhaDigitavel: line,
      codigoBarras: barcode,
      descricao: `Contrato ${contract?.number}`,
      ...(situacao === "PAGO" && { pagoEm: startOf(dayOf(new Date())), valorPago: Number(valorTotal) }),
      ...(situacao === "REJEITADO" && { motivo: "PAGADOR SEM CPF OU CNPJ" }),
      historico: [{ dataHora: startOf(addDays(day, -12)), situacao: "EMITIDO", descricao: "Emitido", userName: "Ana" }],
    });
  });
};
export default sample;
