import { onActivated, onBeforeUnmount, onDeactivated, watch } from "vue";
import type { ChannelName, ChannelParams } from "./channels";
import { connectionError, isConnected, type RealtimeOptions, subscribeRealtime } from "./hub";
import { useAppStore } from "@/core/stores/app";

/** A screen follows its channel while it is on view and its organisation is the current one. */
const holdsChannel = ({ naTela, orgDaTela, orgAtiva }: { naTela: boolean; orgDaTela: string; orgAtiva: string }) =>
  naTela && orgDaTela === orgAtiva;

/**
 * A channel for the life of one screen. Nothing is subscribed before `connect`. While the screen is hidden the
 * channel rests; `onReconnect` runs when it is back, as after a lost connection, so that the screen loads what it missed.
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
    // A screen may ask for its channel after the user has left it.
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
