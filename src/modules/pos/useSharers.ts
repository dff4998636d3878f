import { ref, watch, type Ref } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { openCents, paidCents } from "@/modules/orders/shared/totals";

/** Among how many guests the rest of a bill is shared: those at the table, less as many as were paid for, until somebody types another number. */
export function useSharers(order: () => PedidoJson): Ref<number> {
  const people = ref(1);
  const facts = () => {
    const { id, consumptionControl } = order();
    return { id, guests: Math.max(1, Number(consumptionControl?.guestsCount ?? 1)), paid: paidCents(order()) };
  };
  watch(
    facts,
    ({ id, guests, paid }, before) => {
      const isSame = before?.id === id && before?.guests === guests;
      if (isSame && before.paid === paid) return;
      const [sharers, paidNow] = isSame ? [people.value, paid - before.paid] : [guests, paid];
      const open = openCents(order());
      people.value = open ? Math.max(1, Math.round((sharers * open) / (open + paidNow))) : guests;
    },
    { immediate: true },
  );
  return people;
}
