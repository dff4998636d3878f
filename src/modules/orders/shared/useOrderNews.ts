import { ref, watch } from "vue";
import { useRealtimeChannel } from "@/core/realtime";
import type { PedidoService } from "./PedidoService";

/** A colleague works in the same document: what he changes is fetched with `renew`, once nothing of our own is on its way. */
export function useOrderNews(service: PedidoService, renew: () => Promise<unknown>): { bringUpToDate: () => void } {
  const bringUpToDate = () => void (service.record.id && renew().catch(() => undefined));
  /** The newest state of the open document that this page has heard of. */
  const told = ref({ id: "", revisao: 0 });
  const channel = useRealtimeChannel("orders", {
    onMessage({ id = "", revisao = 0 }: { id?: string; revisao?: number }) {
      if (id === service.record.id) told.value = { id, revisao: Number(revisao) };
    },
    onReconnect: bringUpToDate,
  });
  // The list doesn't wait for a connection that only an open document needs.
  const isOpen = () => Boolean(service.record.id);
  if (isOpen()) channel.connect();
  else watch(isOpen, () => channel.connect(), { once: true });
  // Reload only if the event's revision is newer than the one on screen: answers to own changes bring theirs.
  function look() {
    const { id, revisao } = told.value;
    if (service.loading || id !== service.record.id || revisao <= Number(service.record.revisao ?? 0)) return;
    told.value = { id: "", revisao: 0 };
    bringUpToDate();
  }
  // Wait a tick: `loading` ends just before the document has taken over the answer.
  watch([told, () => service.loading], () => void setTimeout(look));
  return { bringUpToDate };
}
