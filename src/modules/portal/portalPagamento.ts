import { onScopeDispose } from "vue";
import { subscribeRealtime } from "@/core/realtime";
import { usePortalSession } from "./shared/session";

interface Followed {
  aoPagar: (pedidoId: string) => void;
  /** The page reads the document again: what was paid before it listened, or while it could not, is never told. */
  aoReconectar?: (pedidoId: string) => void;
}

/** Follows online payments until the page that asks goes away. */
export function usePortalPagamento({ aoPagar, aoReconectar }: Followed) {
  const running = new Map<string, () => void>();

  function parar(pedidoId: string): void {
    running.get(pedidoId)?.();
    running.delete(pedidoId);
  }

  function acompanhar(pedidoId: string, org = usePortalSession().orgId): void {
    if (!pedidoId || !org || running.has(pedidoId)) return;
    const end = subscribeRealtime("checkout", {
      params: { pedidoId, org },
      onMessage: ({ pedidoSituacao }: { pedidoSituacao?: string }) => {
        if (pedidoSituacao !== "FECHADO") return;
        parar(pedidoId);
        aoPagar(pedidoId);
      },
      onReconnect: () => aoReconectar?.(pedidoId),
    });
    running.set(pedidoId, end);
  }

  onScopeDispose(() => [...running.keys()].forEach(parar));
  return { acompanhar, parar };
}
