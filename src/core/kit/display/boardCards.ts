import { nextTick } from "vue";
import "./board.css";

interface Board<Card> {
  root: () => HTMLElement | null;
  columns: () => readonly { key: string; items: readonly Card[] }[];
  open: (card: Card) => unknown;
  move: (card: Card, to: string) => unknown;
}

/** Attributes that make a card of a board usable as a button, also by keyboard: `v-bind="cardOf(order)"`. */
export function useBoardCards<Card extends { id?: string }>({ root, columns, open, move }: Board<Card>) {
  /** Moves a card to the next column by keyboard, and keeps the focus on it. */
  async function moveBeside(card: Card, step: number) {
    const target = columns()[columns().findIndex(({ items }) => items.some(({ id }) => id === card.id)) + step];
    if (!target) return;
    void move(card, target.key);
    await nextTick();
    root()
      ?.querySelector<HTMLElement>(`[data-card="${CSS.escape(card.id!)}"]`)
      ?.focus();
  }

  function onKeydown(event: KeyboardEvent, card: Card) {
    const step = event.altKey && { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step && event.key !== "Enter") return;
    event.preventDefault();
    if (!step) return void open(card);
    event.stopPropagation();
    void moveBeside(card, step);
  }

  return (card: Card) => ({
    role: "button",
    tabindex: 0,
    "data-card": card.id,
    title: "Enter abre; Alt+← e Alt+→ mudam a etapa",
    onClick: () => open(card),
    onKeydown: (event: KeyboardEvent) => onKeydown(event, card),
  });
}
