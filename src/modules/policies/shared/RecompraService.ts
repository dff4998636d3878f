/*
 * Lists repurchase reminders and acts on them, from sending a message to making a quote. Sending,
 * postponing and dismissing group the chosen lines by order and make one call for each order, one
 * after the other. Sending and quoting remember unfinished attempts in the instance, so a retry
 * must go through the same instance to find its key or the quote already begun.
 */
import { QuoteService as quotes } from "#schema/pedido/quotes_calls.js";
import { RecompraService as calls } from "#schema/pedido/repurchase_calls.js";
import type {
  PreviewRepurchaseReminderResponseJson,
  RepurchaseJson,
  RepurchaseStatusJson,
  SendRepurchaseReminderResponseJson,
  SuggestRepurchaseDaysResponseJson,
} from "#schema/pedido/repurchase_pb.js";
import type { DateValue } from "@/core/format/dates";
import { BaseService } from "@/core/services/BaseService";
import type { ErrorRecord } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import { newUuid } from "@/core/services/records";

export interface SendOptions {
  canal?: string;
  destino?: string;
  contaId?: string;
  modeloId?: string;
  appLocal?: boolean;
}

/**
 * Each order ends up in one of the two lists, so a partial failure is returned instead of thrown.
 */
interface SendResult {
  enviados: SendRepurchaseReminderResponseJson[];
  falhas: { orderId: string; motivo: string }[];
}

/** The lines of each order, in the order in which they were chosen. */
function byOrder(reminders: readonly RepurchaseJson[]): { orderId: string; lineIds: string[] }[] {
  // A Map keeps the order of insertion, so an order takes the place of its first chosen line:
  // lines A1, B1, A2 give A with 1 and 2, then B with 1.
  const groups = new Map<string, string[]>();
  for (const { orderId = "", lineId = "" } of reminders) groups.set(orderId, [...(groups.get(orderId) ?? []), lineId]);
  return [...groups].map(([orderId, lineIds]) => ({ orderId, lineIds }));
}

/**
 * Options left out become empty strings or false. In `envia` these values are part of the key, so
 * an omitted option and an empty one count as the same request.
 */
const wayOf = ({ canal = "", destino = "", contaId = "", modeloId = "", appLocal = false }: SendOptions) => ({
  channel: canal,
  destination: destino,
  integrationId: contaId,
  messageTemplateId: modeloId,
  localApp: Boolean(appLocal),
});

/** Reminders of what customers may want to buy again. */
export class RecompraService extends BaseService<RepurchaseJson> {
  /** Idempotency keys: a retry after a lost answer does not send the message twice. */
  private readonly sendings = new Map<string, OnceKey>();
  /** Quotes that were created, but whose item could not be added yet. */
  private readonly begun = new Map<string, { id: string; numero: number; line: string }>();
  /**
   * Keys for creating the quote, by order and line, so that another try at creating it passes the
   * same key.
   */
  private readonly making = new Map<string, OnceKey>();

  async lista({
    de,
    ate,
    situacao,
  }: {
    de?: DateValue;
    ate?: DateValue;
    situacao?: RepurchaseStatusJson | "";
  }): Promise<RepurchaseJson[]> {
    const { repurchases } = await this.call(calls.listRepurchases, {
      from: this.toTimestamp(de),
      to: this.toTimestamp(ate),
      statuses: situacao ? [situacao] : [],
    });
    return repurchases ?? [];
  }

  /**
   * Goes on after a failure: the orders that follow are still sent.
   */
  async envia(reminders: readonly RepurchaseJson[], options: SendOptions = {}): Promise<SendResult> {
    const result: SendResult = { enviados: [], falhas: [] };
    for (const group of byOrder(reminders)) {
      const request = { ...group, ...wayOf(options) };
      // The key covers the order, its lines in sequence and the way of sending. Repeating the same
      // request finds the earlier key; another channel or template starts a new one.
      const key = JSON.stringify(request);
      const once = this.sendings.get(key) ?? new OnceKey();
      this.sendings.set(key, once);
      try {
        result.enviados.push((await this.call(calls.sendReminder, request, { once })) ?? {});
        // Dropped only after success. A failed request keeps its key for the retry, while sending
        // the same thing again on purpose gets a fresh one.
        this.sendings.delete(key);
      } catch (failure) {
        // Anything can be thrown, so a failure without a message is shown as its text.
        result.falhas.push({
          orderId: group.orderId,
          motivo: (failure as Partial<ErrorRecord> | undefined)?.message || String(failure),
        });
      }
    }
    return result;
  }

  /**
   * Unlike `envia`, this stops at the first failing call and rejects: orders before it have been
   * postponed, later ones have not been asked for.
   */
  async adia(reminders: readonly RepurchaseJson[], days: number): Promise<RepurchaseJson[]> {
    const moved: RepurchaseJson[] = [];
    for (const group of byOrder(reminders))
      moved.push(...((await this.call(calls.postpone, { ...group, days })).repurchases ?? []));
    return moved;
  }

  /**
   * Also stops at the first order that fails, leaving the later ones untouched.
   */
  async dispensa(reminders: readonly RepurchaseJson[], reason: string): Promise<void> {
    for (const group of byOrder(reminders)) await this.call(calls.dismiss, { ...group, reason });
  }

  async reativa({ orderId, lineId = "" }: RepurchaseJson): Promise<void> {
    await this.call(calls.reactivate, { orderId, lineIds: [lineId] });
  }

  /** Further lines of the same order go out in the same message. */
  async previa(
    { orderId, lineId = "" }: RepurchaseJson,
    lineIds = [lineId],
    options: SendOptions = {},
  ): Promise<PreviewRepurchaseReminderResponseJson> {
    return (await this.call(calls.preview, { orderId, lineIds, ...wayOf(options) })) ?? {};
  }

  /** A quote for what the customer may want again. If the item could not be added, the next try goes on with the same quote. */
  async geraOrcamento(reminder: RepurchaseJson): Promise<{ id: string; numero: number }> {
    const { orderId, lineId, itemId, service, customerId, customerName, customerPhone, customerEmail } = reminder;
    const key = `${orderId}:${lineId}`;
    let quote = this.begun.get(key);
    // A quote left from a try whose item could not be added skips creation and goes straight to
    // adding.
    if (!quote) {
      const once = this.making.get(key) ?? new OnceKey();
      this.making.set(key, once);
      const { pedido } = await this.call(
        quotes.createQuote,
        {
          pedido: {
            tipo: "orc",
            pessoa: { id: customerId, nome: customerName, telefone: customerPhone, email: customerEmail },
          },
        },
        { once },
      );
      // The id of the quote's line is made once and kept with the quote, so a repeated attempt
      // sends the same line id.
      quote = { id: pedido!.id!, numero: pedido!.numero!, line: newUuid() };
      // Must be stored before the item is added, otherwise a failure below would lose the quote
      // and the next try would not go on with it.
      this.begun.set(key, quote);
    }
    const { id, numero, line } = quote;
    // A missing, zero or unreadable quantity becomes 1.
    const quantidade = Number(reminder.quantity ?? 0) || 1;
    if (service)
      await this.call(quotes.addQuoteService, {
        parentId: id,
        serviceId: line,
        service: { servicoId: itemId, quantidade },
      });
    else
      await this.call(quotes.addQuoteProduct, {
        parentId: id,
        productId: line,
        product: { produtoId: itemId, quantidade },
      });
    // Reached only once the item is in; a failed call above leaves the entry for the next try.
    this.begun.delete(key);
    return { id, numero };
  }

  sugere(
    customerId: string,
    itemId: string,
    quantity: number,
    service = false,
  ): Promise<SuggestRepurchaseDaysResponseJson> {
    return this.call(calls.suggestDays, { customerId, itemId, service, quantity });
  }
}
