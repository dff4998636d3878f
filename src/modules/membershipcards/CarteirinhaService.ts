/*
 * Turns the sales order service into one for membership cards: it narrows the type to cards, sets
 * the grid and fills in the number and last day of a new card. Choosing a holder leads through
 * `setPessoa` to `preencheCiclo`, which asks `getLastContract` for the card to go on from and
 * writes the result into the open record. The rules on periods and payment come from
 * `shared/cards`; the badges only turn them into text and colour.
 */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { ownCardName } from "@/core/config/cardName";
import { escapeHtml, statusBadgeHtml, type BadgeKind } from "@/core/format/html";
import { dayOf, dayText, startOf, today } from "@/core/money/days";
import { daysBetween } from "@/core/money/dueDates";
import type { GridColumn } from "@/core/services/BaseService";
import { useConfigStore } from "@/core/stores/config";
import { orderColumns } from "@/modules/orders/shared/orderLists";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { CARD, cardFacts, hasPlan, isPaid, lastPaid, nextPeriod, photoOf, RENEWAL_DAYS } from "./shared/cards";

/** How close the end of a card is. */
export function validityBadge(card: PedidoJson): { text: string; kind: BadgeKind } | undefined {
  const { validade, renovacaoId } = cardFacts(card);
  if (!validade || card.situacao === "CANCELADO") return undefined;
  // The last day itself counts as valid: a card that ends today gives 0, and only from tomorrow on
  // is it shown as expired.
  const days = daysBetween(today(), validade);
  if (days < 0) return { text: `Vencida em ${dayText(validade)}`, kind: "danger" };
  if (!isPaid(card)) return { text: `Até ${dayText(validade)}`, kind: "info" };
  // A paid card turns to a warning when 30 days or fewer are left, and stays green at 31. Once a
  // renewal exists there is nothing to remind of, so it stays green to the end.
  return { text: `Até ${dayText(validade)}`, kind: days <= RENEWAL_DAYS && !renovacaoId ? "warning" : "success" };
}

const photoStates: Record<string, { text: string; kind: BadgeKind }> = {
  FILE_APPROVAL_STATUS_APPROVED: { text: "APROVADA", kind: "success" },
  FILE_APPROVAL_STATUS_REJECTED: { text: "RECUSADA", kind: "danger" },
};
export function photoBadge(card: PedidoJson): { text: string; kind: BadgeKind } | undefined {
  const photo = photoOf(card);
  // Without a photo there is no badge. Any state other than approved or rejected, a missing one
  // included, counts as still to be checked.
  return photo && (photoStates[photo.approvalStatus ?? ""] ?? { text: "A CONFERIR", kind: "warning" });
}

const badge = (of: typeof validityBadge): Pick<GridColumn, "cellTemplate"> => ({
  cellTemplate: (_cell, { data }) => {
    const found = of(data);
    return found ? statusBadgeHtml(found.text, found.kind) : "";
  },
});

function columns(): GridColumn[] {
  // The order columns are looked up by name below, and the `!` hides a miss from the type checker:
  // a name that `orderColumns` does not give would leave a hole or a column without a name in the
  // grid.
  const known = new Map(orderColumns(CARD).map((column) => [column.name, column]));
  const own: GridColumn[] = [
    {
      name: "contract.number",
      caption: ownCardName(useConfigStore().config) || "Carteirinha",
      width: 110,
      // The template returns HTML, so the stored number has to be escaped.
      cellTemplate: (_cell, { data }) => escapeHtml(data.contract?.number ?? ""),
    },
    { ...known.get("pessoa.nome")!, caption: "Titular", onCard: true },
    known.get("servicos")!,
    { name: "contract.recurrenceDueDate", caption: "Validade", width: 196, ...badge(validityBadge) },
    { name: "foto", caption: "Foto", width: 120, allowSorting: false, ...badge(photoBadge) },
  ];
  return [
    known.get("situacao")!,
    known.get("numero")!,
    ...own,
    known.get("valorTotal")!,
    known.get("divida")!,
    { ...known.get("createdAt")!, visible: false },
    { ...known.get("vendedor.nome")!, visible: false },
  ];
}

/** Membership cards: each record is one cycle. */
export class CarteirinhaService extends PedidoService {
  constructor() {
    super(CARD);
    // Built here and not on import, because a caption is read from the configuration store.
    this.findGridColumns = columns();
  }

  override getFormConfig() {
    return { ...super.getFormConfig(), tituloCancelamento: "Cancelamento de Carteirinha" };
  }

  override getModel(): PedidoJson {
    const contract: ContractJson = { recurrenceType: "YEARLY", recurrenceIncrement: 1 };
    // With no earlier card the cycle begins today, so the proposed last day is one year ahead.
    return { ...super.getModel(), contract: { ...contract, recurrenceDueDate: startOf(nextPeriod(contract).end) } };
  }

  /** The holder's paid card that ends last; without one his last card, which gives its number alone. */
  override async getLastContract(personId: string): Promise<PedidoJson | undefined> {
    const cards = (await this.cardsOf(personId)).filter(hasPlan);
    // `cardsOf` asks for the newest first, so this is the card created last, not the one that ends
    // last.
    const [last] = cards;
    // The end of an unpaid card is left out on purpose: `preencheCiclo` would otherwise start the
    // new cycle there, after days that were never paid for.
    return lastPaid(cards) ?? (last && { ...last, contract: { number: last.contract?.number } });
  }

  async cardsOf(personId: string): Promise<PedidoJson[]> {
    if (!personId) return [];
    // Only the 50 newest cards are looked at.
    const request = {
      personId,
      types: [CARD],
      filter: { limit: 50, orderBy: [{ fieldName: "createdAt", direction: "DESC" as const }] },
    };
    return (await this.call(calls.list, request)).pedidoList ?? [];
  }

  /** A holder keeps his number, and his new card goes on where the last one ends. The gateway settles the days with the payment. */
  async preencheCiclo(personId = "", last?: PedidoJson): Promise<void> {
    const { record } = this;
    if (!record.contract) return;
    // A card passed in spares the request. Without one and without a holder, the cycle simply
    // begins today.
    const found = last ?? (personId ? await this.getLastContract(personId) : undefined);
    // Meanwhile another card may be open, or another holder chosen.
    if (record !== this.record || (record.pessoa?.id ?? "") !== personId) return;
    const { contract } = record;
    // The number of the card found comes first. Failing that, a stored card keeps its own, while a
    // new one is emptied, so that the number of a holder chosen before does not stay.
    const own = found?.contract?.number || (record.id ? contract.number : "");
    const lastEnd = found?.contract?.recurrenceDueDate;
    const { end } = nextPeriod(contract, lastEnd && dayOf(lastEnd));
    // A last day that was typed is kept; otherwise the calculated one replaces it.
    record.contract = {
      ...contract,
      number: own,
      recurrenceDueDate: contract.endTyped ? contract.recurrenceDueDate : startOf(end),
    };
  }

  override async setPessoa(chosen: PersonJson): Promise<void> {
    // Only a card not yet stored is filled in; changing the holder of a stored one leaves its
    // number and days alone.
    if (!this.record.id) {
      // The check for a newer choice goes by the record.
      this.record.pessoa = { ...this.record.pessoa, id: chosen.id };
      // A failed search is logged and goes no further, so the holder can still be set below.
      await this.preencheCiclo(chosen.id).catch((failure: unknown) =>
        console.error("Erro ao buscar a última carteirinha do titular:", failure),
      );
    }
    await super.setPessoa(chosen);
  }

  /** The open card stays as it is: its renewal is opened on its own. */
  override async clonaPedido({ useCurrentPrices = false }: { useCurrentPrices?: boolean } = {}) {
    return this.call(calls.clone, { id: this.record.id, useCurrentPrices }, { skipDedup: true });
  }
}
