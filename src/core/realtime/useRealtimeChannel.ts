import { onActivated, onBeforeUnmount, onDeactivated, watch } from "vue";
import type { ChannelName, ChannelParams } from "./channels";
import { connectionError, isConnected, type RealtimeOptions, subscribeRealtime } from "./hub";
import { useAppStore } from "@/core/stores/app";

/** Whether a screen is subscribed: while it is visible, and its organisation the current one. */
const holdsChannel = ({ naTela, orgDaTela, orgAtiva }: { naTela: boolean; orgDaTela: string; orgAtiva: string }) =>
  naTela && orgDaTela === orgAtiva;

/**
 * A channel for the life of a screen, subscribed by `connect`. While the screen is hidden, the channel is paused; afterwards `onReconnect` runs,
 * as after a lost connection, so that the screen loads what it missed.
 */
export function useRealtimeChannel(name: ChannelName, options: RealtimeOptions) {
  const store = useAppStore();
  const orgDaTela = store.currentOrg.id;
  let naTela = true;
  let unsubscribe: (() => void) | undefined;
  let params: ChannelParams | undefined;
  let suspended = false;

  const holds = () => holdsChannel({ naTela, orgDaTela, orgAtiva: store.currentOrg.id });

  function subscribe() {
    unsubscribe = subscribeRealtime(name, { ...options, params });
  }

  function disconnect() {
    suspended = false;
    unsubscribe?.();
    unsubscribe = undefined;
  }

  function connect(newParams?: ChannelParams) {
    disconnect();
    params = newParams ?? options.params;
    // The user may have left the screen by now.
    if (holds()) subscribe();
    else suspended = true;
  }

  function review() {
    if (!holds() && unsubscribe) {
      disconnect();
      suspended = true;
    } else if (holds() && suspended) {
      suspended = false;
      subscribe();
      options.onReconnect?.();
    }
  }

  const show = (visible: boolean) => {
    naTela = visible;
    review();
  };
  onActivated(() => show(true));
  onDeactivated(() => show(false));
  watch(() => store.currentOrg.id, review, { flush: "sync" });
  onBeforeUnmount(disconnect);

  return { connect, disconnect, isConnected, connectionError };
}
