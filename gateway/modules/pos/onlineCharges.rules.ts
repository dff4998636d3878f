/** Online charges: boletos, and cards on the gateway's own page. */
import { CheckoutService, type CardDataJson, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import { barcodeOfLine } from "../../../src/core/brazil/boleto.ts";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { definePage, demoPage, followScript } from "../../core/pages.ts";
import { path, rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { orders, readOrder } from "../orders/shared/orders.ts";
import { checkoutPage } from "../store/shared/checkoutPage.ts";
import { drawInterleaved } from "../titles/shared/interleaved.ts";
import { authorize, type CardFacts } from "./cardGateway.ts";
import { CHARGE_KEYS, CHARGE_PAGE, chargeBoleto, chargeCard, methodFor } from "./shared/charging.ts";
import { charges, contextOf, isOpen, withExpiry } from "./charges.ts";
import { withServiceFee } from "../orders/shared/serviceFee.ts";

// Charges a document by boleto and answers with the link to its payment page. The document passes
// through withServiceFee first, so that the method and the charge are worked out from the same
// order.
rule(CheckoutService.method.boleto, ({ paymentMethodId = "", originId = "", personData = {} }, context) => {
  const order = withServiceFee(context, readOrder(context, originId, "altera"));
  const made = chargeBoleto(context, order, methodFor(context, order, paymentMethodId, "BOLETO"), personData.cpfCnpj);
  // The order returned is the one that chargeBoleto gives back, not the one read at the start,
  // which dates from before the charge.
  return {
    status: made.charge.status,
    message: "",
    url: made.charge.url,
    dueDate: made.charge.dueDate,
    order: made.order,
  };
});

/**
 * Picks the six card facts by name, so that the token and the instalments, which cardData also
 * carries, don't travel on to authorize. Missing texts become empty and missing numbers 0.
 */
const factsOf = ({
  holderName = "",
  lastFourDigits = "",
  brand = "",
  expMonth = 0,
  expYear = 0,
  deviceId = "",
}: CardDataJson): CardFacts => ({ holderName, lastFourDigits, brand, expMonth, expYear, deviceId });

// Charges a credit card in one of two ways. With a token, staff have entered the card and it is
// authorized at once. Without one, the charge is only created, and the payer opens its url and
// types the card there.
rule(CheckoutService.method.card, async ({ paymentMethodId = "", originId = "", cardData = {} }, context) => {
  const order = withServiceFee(context, readOrder(context, originId, "altera"));
  const method = methodFor(context, order, paymentMethodId, "CARTAO CREDITO");
  const made = chargeCard(context, order, method, Number(cardData.installments));
  // The token only chooses the way; it is not passed on. isByStaff marks the card as entered by
  // staff, which the public card path below doesn't do.
  const charge = cardData.token
    ? await authorize(context, made.charge.id!, { ...factsOf(cardData), isByStaff: true })
    : made.charge;
  // The document is read again, because the copy above was taken before the charge was made and
  // authorized. Here transactionId is the charge's own id.
  return {
    status: charge.status,
    message: charge.transactionReturn,
    transactionId: charge.id,
    url: charge.url,
    order: readOrder(context, originId),
  };
});

// Lists the newest 100 charges of a document. readOrder comes first for its refusal, and its
// result is not used.
rule(CheckoutService.method.ofDocument, ({ id = "" }, context) => {
  readOrder(context, id);
  const found = charges(context).list({
    match: { originId: id },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 100,
  });
  // Listing can write. A pending charge that expired at 10:00 and is listed at 10:05 is stored and
  // returned as expired, while one that is paid or awaits a card's answer stays pending.
  return { transactionList: found.map((charge) => withExpiry(context, charge)) };
});

// --- The gateway's payment page

function behind(store: Store, key: unknown): { context: Context; charge: TransactionJson } {
  // The payer has no login and the link names no organisation, so the key alone leads to both the
  // organisation and the charge. That is why it is stored outside any organisation, under the
  // empty scope.
  const known = store.get(CHARGE_KEYS, "", String(key ?? ""))?.data as { orgId: string; id: string } | undefined;
  if (!known) throw notFound("Esta cobrança não existe.");
  // A context is needed to find the charge, but its user is known only from the charge. This first
  // one has no user; callers get the second, which runs as the user who made the charge.
  const context = contextOf(store, known.orgId, {});
  const charge = charges(context).find(known.id);
  // Same message as for an unknown key, so the page shows the same text in both cases.
  if (!charge) throw notFound("Esta cobrança não existe.");
  // withExpiry runs before the charge is handed out, so neither public path below treats an
  // overdue charge as payable.
  return { context: contextOf(store, known.orgId, charge), charge: withExpiry(context, charge) };
}

// Gives the payment page its facts, as texts ready to show. The page's script reads `situacao` to
// choose between payment form and closing message, and `linha` to choose between boleto and card.
path(
  "GET",
  "/public/gateway/cobranca/{key}",
  ({ key }, { store }) => {
    const { context, charge } = behind(store, key);
    const org = context.orgs.find(context.orgId);
    // A payment under review is still pending but already paid. It must not be offered for payment
    // again, so it is shown as PAGA.
    const isPaying = isOpen(charge) && !charge.paid;
    // A refunded charge can keep `paid` as true, so `paid` alone would show it as PAGA. With this
    // check it becomes ENCERRADA, with the notice that the money went back.
    const isReturned = charge.status === "TRANSACTION_STATUS_REFUNDED";
    // A charge is cancelled when the amount to pay changes, while its document stays PENDENTE.
    // Only then is there something left to pay elsewhere, so the document is looked up for
    // cancelled charges alone.
    const order = charge.status === "TRANSACTION_STATUS_CANCELED" ? orders(context).find(charge.originId!) : undefined;
    // Once the charge can't be paid, line and bars stay empty, so that nobody pays an ended boleto
    // from this page.
    const line = isPaying ? (charge.gatewayCode ?? "") : "";
    return {
      empresa: companyName(org),
      descricao: charge.originDescription ?? "",
      valor: formataDinheiro(charge.value),
      parcelas: charge.installments ?? 1,
      tipo: charge.paymentType ?? "",
      situacao: isPaying ? "ABERTA" : charge.paid && !isReturned ? "PAGA" : "ENCERRADA",
      vencimento: charge.dueDate ? dayText(dayOf(charge.dueDate)) : "",
      aviso: isReturned ? "O valor pago foi devolvido." : (charge.transactionReturn ?? ""),
      // If the amount has changed, link to the current payment page.
      pagina: order?.situacao === "PENDENTE" ? checkoutPage(context, order) : "",
      linha: line,
      barrasSvg: line ? drawInterleaved(barcodeOfLine(line)) : "",
    };
  },
  { public: true },
);

// Takes the card that the payer typed on the payment page. The key in the body stands for the
// login, as in the path above.
path(
  "POST",
  "/public/gateway/cartao",
  async ({ key, ...card }, { store }) => {
    const { context, charge } = behind(store, key);
    // Boletos can have a key too, so the type is checked. The check of `paid` matters because a
    // charge under review is still open, and without it the payer could pay twice.
    if (charge.paymentType !== "CARTAO CREDITO" || !isOpen(charge) || charge.paid)
      throw invalid("Esta cobrança não está mais aberta.");
    const { holderName, lastFourDigits, brand, expMonth, expYear, deviceId } = card as Record<string, unknown>;
    // The body comes from outside, so each text is converted and cut to a length. For the card's
    // digits the order matters: "42-42" gives 4242, but cutting to four characters first would
    // leave "2-42" and so only 242. Missing months and years become NaN.
    const facts = {
      holderName: String(holderName ?? "").slice(0, 100),
      lastFourDigits: onlyNumber(String(lastFourDigits ?? "")).slice(-4),
      brand: String(brand ?? "").slice(0, 30),
      expMonth: Number(expMonth),
      expYear: Number(expYear),
      deviceId: String(deviceId ?? "").slice(0, 200),
    };
    // Runs in the context of the user who made the charge, not of the payer, who has none.
    const { paid, transactionReturn } = await authorize(context, charge.id!, facts, true);
    // Show it as paid even while the company reviews it: the payer has nothing more to do.
    return { paga: Boolean(paid), aviso: transactionReturn ?? "" };
  },
  { public: true },
);

// The page is an empty shell: its script takes the key from `c`, asks for the facts and builds the
// boleto or the card form. The callback returns true only while the charge is open. The card
// number must have 13 to 19 digits and pass the Luhn check, where the table gives each doubled
// digit's sum: 8 becomes 16, hence 7. Only the last four digits are sent; the full number and
// security code stay in the browser. Backslashes are doubled because the script stands in a
// template string.
definePage(CHARGE_PAGE, () =>
  demoPage({
    title: "Pagamento",
    intro: "Página do gateway de pagamento, feita por este servidor. Nenhum dinheiro se move.",
    body: '<div id="charge" class="card" aria-live="polite">Carregando…</div>',
    style: `
      .card { display: grid; gap: 10px; margin-top: 16px; padding: 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
      .card p { margin: 0; } .value { font-size: 30px; font-weight: 650; } .bars svg { width: 100%; height: 56px; background: #fff; }
      form { display: grid; gap: 10px; } label { display: grid; gap: 2px; font-size: 13px; }
      input, textarea { box-sizing: border-box; width: 100%; padding: 8px; border: 1px solid var(--line); border-radius: 6px; background: var(--page); color: CanvasText; font: 15px system-ui; }
      button { padding: 10px 16px; border: 0; border-radius: 6px; background: var(--accent); color: var(--on); font: 600 15px system-ui; cursor: pointer; }`,
    script: `${followScript}
      const place = document.getElementById("charge");
      const key = new URLSearchParams(location.search).get("c") || "-";
      const add = (tag, text, name) => { const node = document.createElement(tag); node.textContent = text; if (name) node.className = name; place.append(node); return node; };
      const isCard = (digits) => /^\\d{13,19}$/.test(digits) && [...digits].reverse().reduce((sum, digit, index) => sum + (index % 2 ? [0,2,4,6,8,1,3,5,7,9][digit] : +digit), 0) % 10 === 0;
      follow("/api/public/gateway/cobranca/" + encodeURIComponent(key), (facts, isGood) => {
        // Update only the message, so that typed card data stay.
        const known = facts.situacao === "ABERTA" && place.querySelector("form [role=status]");
        if (known) { known.textContent = facts.aviso; return true; }
        place.textContent = "";
        if (!isGood) return void add("p", facts.message);
        add("strong", facts.empresa); add("p", facts.descricao);
        add("p", facts.valor + (facts.parcelas > 1 ? " em " + facts.parcelas + " vezes" : ""), "value");
        if (facts.situacao !== "ABERTA") {
          add("p", facts.situacao === "PAGA" ? "Pagamento recebido. Obrigado!" : "Esta cobrança não está mais aberta. " + facts.aviso);
          if (facts.pagina) return void add("button", "Ver o valor de agora").addEventListener("click", () => location.assign(facts.pagina));
          // Offer the way back only if the customer came from a store, not from a link in an e-mail.
          if (history.length > 1) add("button", "Voltar para a loja").onclick = () => history.back();
          return;
        }
        if (facts.linha) {
          add("p", "Vencimento: " + facts.vencimento);
          const line = add("textarea", facts.linha); line.readOnly = true; line.rows = 2; line.setAttribute("aria-label", "Linha digitável"); line.onfocus = () => line.select();
          add("div", "", "bars").innerHTML = facts.barrasSvg;
          return true;
        }
        const form = add("form", "");
        form.innerHTML = '<label>Número do cartão<input name="number" inputmode="numeric" autocomplete="cc-number" required></label><label>Nome no cartão<input name="holder" autocomplete="cc-name" required></label><label>Validade (MM/AA)<input name="expiry" placeholder="12/29" pattern="(0[1-9]|1[0-2])/[0-9]{2}" autocomplete="cc-exp" required></label><label>Código de segurança<input name="cvv" inputmode="numeric" pattern="[0-9]{3,4}" autocomplete="cc-csc" required></label><button>Pagar</button><p role="status"></p>';
        const told = form.querySelector("[role=status]");
        told.textContent = facts.aviso;
        form.onsubmit = async (event) => {
          event.preventDefault();
          const digits = form.number.value.replace(/\\D/g, "");
          if (!isCard(digits)) return void (told.textContent = "Confira o número do cartão.");
          const [month, year] = form.expiry.value.split("/");
          const button = form.querySelector("button"); button.disabled = true; told.textContent = "Processando…";
          const card = { key, holderName: form.holder.value, lastFourDigits: digits.slice(-4), brand: digits[0] === "4" ? "VISA" : "MASTERCARD", expMonth: +month, expYear: 2000 + +year, deviceId: localStorage.aparelho ||= Math.random().toString(36).slice(2) };
          try {
            const reply = await fetch("/api/public/gateway/cartao", { method: "POST", body: JSON.stringify(card) });
            const result = await reply.json();
            told.textContent = result.aviso || result.message || "";
          } catch {
            told.textContent = "Sem resposta. Se o pagamento foi feito, esta página mostra em instantes.";
          }
          await follow.ask(); button.disabled = false;
        };
        return true;
      });`,
  }),
);
