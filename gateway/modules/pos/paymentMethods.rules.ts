/** Payment methods: lists, copies and imports. */
import {
  PaymentMethodSchema,
  PaymentMethodService,
  type PaymentMethodJson,
} from "#schema/PaymentMethod/payment_method_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { paymentTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { takeLines } from "../../core/imports.ts";
import { publicAddress } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { restoresOneDefault } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { replaceExamples } from "../../core/samples/examples.ts";

/** Gateways with webhooks, whose addresses are shown. */
const notices = ["cielo", "paghiper", "pagarme", "brazilpays", "gerencianet"];

/**
 * The address is worked out for each answer and replaces any value already in the field. A gateway
 * "Cielo" is matched in lower case and gets the path ending in "cielo"; one that is not in the
 * list gets an empty address. Methods without an integration are returned unchanged.
 */
function withNotices(method: PaymentMethodJson): PaymentMethodJson {
  const gateway = method.integration?.gateway?.toLowerCase() ?? "";
  const gatewayWebhookUrl = notices.includes(gateway) ? publicAddress(`/api/public/gateways/${gateway}`) : "";
  return method.integration ? { ...method, integration: { ...method.integration, gatewayWebhookUrl } } : method;
}

/** Makes sure that only one payment method is the default. */
function demoteOthers(context: Context, { id, padrao }: PaymentMethodJson): void {
  // Does nothing unless the given method is the default itself. That method must already be
  // stored, as its id is what spares it from being demoted.
  const methods = context.records(PaymentMethodSchema);
  for (const other of padrao ? methods.list({ match: { padrao: true } }) : [])
    if (other.id !== id) methods.update(other.id!, { ...other, padrao: false });
}

restoresOneDefault(PaymentMethodSchema, "padrao");

/** The customer's own cashback is no cash, of which he would get change, and nobody owes it afterwards. */
function withOwnType(method: PaymentMethodJson): PaymentMethodJson {
  // Returns the very same object when nothing has to change. The rule below compares by identity
  // to see whether a second write is needed.
  if (!method.usarCarteiraCashback) return method;
  return { ...method, tipoPagamento: "CARTEIRA DIGITAL", lancarContasReceber: false };
}

const { getPaymentMethod, createPaymentMethod, updatePaymentMethod } = PaymentMethodService.method;
// Reading, creating and updating share one handler, as all three answer with a single method.
for (const method of [getPaymentMethod, createPaymentMethod, updatePaymentMethod]) {
  rule(method as typeof getPaymentMethod, (request, context, generic) =>
    context.transaction(() => {
      // The generic handler runs first and stores the record, so the steps after it work with a
      // method that has its id. The transaction keeps the saving, the demotion and the correction
      // together.
      let { paymentMethod = {} } = generic(request);
      // Reading must not write, so it skips straight to the webhook address.
      if (method !== (getPaymentMethod as object)) {
        demoteOthers(context, paymentMethod);
        const own = withOwnType(paymentMethod);
        if (own !== paymentMethod) paymentMethod = context.records(PaymentMethodSchema).update(own.id!, own);
      }
      return { paymentMethod: withNotices(paymentMethod) };
    }),
  );
}

const usualMethods: PaymentMethodJson[] = [
  { nome: "Dinheiro", tipoPagamento: "DINHEIRO", padrao: true },
  { nome: "Pix", tipoPagamento: "PIX" },
  // The card company pays later, and less its fee.
  {
    nome: "Cartão de débito",
    tipoPagamento: "CARTAO DEBITO",
    lancarContasReceber: true,
    adquirenteDiasRecebimentoTotal: 1,
  },
  {
    nome: "Cartão de crédito",
    tipoPagamento: "CARTAO CREDITO",
    lancarContasReceber: true,
    adquirenteDiasRecebimentoTotal: 30,
  },
  {
    nome: "Fiado",
    tipoPagamento: "CREDIARIO",
    lancarContasReceber: true,
    parcelas: [{ id: "1", numeroParcela: 1, dias: 30 }],
  },
];

function addUsualMethods(context: Context): void {
  const records = context.records(PaymentMethodSchema);
  // Compares by payment type and not by name: a company with its own Pix under another name gets
  // no second one. Running this again adds nothing.
  const missing = usualMethods.filter(({ tipoPagamento }) => !records.exists({ match: { tipoPagamento } }));
  for (const method of missing) records.create({ disponivelVenda: true, ...method });
}
// Replaces the sample methods. Used ones stay, but nobody has decided on their discounts.
replaceExamples((context, kept) => {
  // Ids that are no longer found are skipped, and methods without a discount are left as they are.
  // The usual methods come last, so a kept one already covers its type.
  const records = context.records(PaymentMethodSchema);
  for (const method of kept.flatMap((id) => records.find(id) ?? []))
    if (method.descontoPercentual)
      records.update(method.id!, { ...method, descontoPercentual: 0, checkoutNomeTela: undefined });
  addUsualMethods(context);
});

/**
 * Creates the usual payment methods when a company without any first lists them: it could not sell otherwise. Where customers earn cashback, they
 * also need a way to pay with it: taken off as a discount, it could be spent again and again.
 */
function makeUsualMethods(context: Context): void {
  // The cashback part is checked even when the company has methods already, as cashback may be
  // switched on later. A hidden cashback method counts as well, so it is not made a second time.
  const records = context.records(PaymentMethodSchema);
  if (!records.exists()) context.transaction(() => addUsualMethods(context));
  const { financeiro } = context.records(ConfigSchema).find(context.orgId) ?? {};
  const ofWallet = { match: { usarCarteiraCashback: true } };
  if (financeiro?.cashbackPercentual && !records.exists(ofWallet) && !records.hidden(ofWallet).length)
    records.create(withOwnType({ nome: "Cashback", usarCarteiraCashback: true, disponivelVenda: true }));
}

rule(
  PaymentMethodService.method.listPaymentMethod,
  ({ disponivelVenda, checkoutAvailable, ...request }, context, generic) => {
    // Must come before the generic listing, so that the first list a company asks for already
    // contains the new methods.
    makeUsualMethods(context);
    // Only a flag that is true becomes a filter. False is dropped just like a missing one, so
    // disponivelVenda: false lists all methods and not those that are unavailable.
    const flags = [disponivelVenda && "disponivelVenda", checkoutAvailable && "disponivelCheckout"].filter(
      (flag) => flag !== false && flag !== undefined,
    );
    const conditions = flags.map((fieldName) => ({ fieldName, value: "true" }));
    // The flags are added to the conditions the caller sent, so both narrow the list.
    const { paymentMethodList = [], ...answer } = generic({
      ...request,
      filter: { ...request.filter, conditions: [...(request.filter?.conditions ?? []), ...conditions] },
    });
    return { ...answer, paymentMethodList: paymentMethodList.map(withNotices) };
  },
);

rule(PaymentMethodService.method.clonePaymentMethod, ({ id = "" }, context) => {
  const records = context.records(PaymentMethodSchema);
  // A copy gets its own id and creation time, and is never the default, as that would make two.
  // The name is cut to 50 characters: one of 45 grows to 53 with the suffix and loses the last
  // three.
  const { id: _1, padrao: _2, createdAt: _3, ...copy } = records.get(id);
  return { paymentMethod: records.create({ ...copy, nome: `${copy.nome} (cópia)`.slice(0, 50) }) };
});

/** Imports payment methods, which are found by id, else by name. */
rule(PaymentMethodService.method.importPaymentMethod, ({ paymentMethods = [], updateIfExists }, context) => {
  // Overwriting existing methods takes the right to change them, and this is asked before the
  // first line is taken.
  if (updateIfExists) context.demand("cadastros.formapagamento.altera");
  const records = context.records(PaymentMethodSchema);
  const taken: PaymentMethodJson[] = [];
  const lines = paymentMethods.map((record, index) => ({ line: index + 1, record, problems: [] as string[] }));
  // The id and the default flag are split off, so that the imported fields cannot overwrite the
  // stored ones. Problems are collected first, so a line with a short name and an unknown type
  // reports both.
  const { created, updated, refused } = takeLines(context, lines, ({ id = "", padrao, ...brought }, problems) => {
    const nome = brought.nome?.trim() ?? "";
    if (nome.length < 3) problems.push("o nome precisa de pelo menos 3 letras");
    if (!paymentTypes.some((type) => type === brought.tipoPagamento)) problems.push("o tipo de pagamento não existe");
    if (problems.length) return undefined;
    const stored = records.find(id) ?? records.first({ match: { nome } });
    // Without updateIfExists a known method stays as it is. It is still part of the answer, but
    // counts neither as created nor as updated.
    if (stored && !updateIfExists) {
      taken.push(stored);
      return "unchanged";
    }
    const own = keepReadOnly(PaymentMethodSchema, { ...brought, nome } as JsonObject, stored as JsonObject | undefined);
    // Keep the company's default method.
    const isUsual = stored ? stored.padrao : padrao && !records.exists({ match: { padrao: true } });
    // Imported fields go over the stored ones, and the default flag is set last. A known method
    // keeps its flag; a new one becomes the default only if the company has none yet.
    const next = withOwnType({ ...stored, ...own, padrao: isUsual } as PaymentMethodJson);
    taken.push(stored ? records.update(stored.id!, next) : records.create(next));
    return stored ? "updated" : "created";
  });
  // Refused lines do not stop the others. Each is reported with its number, counted from 1, and
  // its name if it has one, as in "Linha 2 (Pix): ...".
  return {
    paymentMethods: taken.map(withNotices),
    importedCount: created,
    updatedCount: updated,
    errorCount: refused.length,
    errors: refused.map(
      ({ line, record, message }) => `Linha ${line}${record.nome ? ` (${record.nome})` : ""}: ${message}`,
    ),
  };
});
