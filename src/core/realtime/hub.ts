import type { Centrifuge, Subscription } from "centrifuge";
import { ref, shallowRef, watch } from "vue";
import { channelAddress, type ChannelAddress, type ChannelName, type ChannelParams, channelRule } from "./channels";
import { settings } from "@/core/settings";
import { useAppStore } from "@/core/stores/app";

/** A connection on a presence channel; one user may have several. */
export interface ChannelMember {
  user: string;
  client: string;
}

export interface ChannelFailure {
  /** True when the hub goes on trying; false when it refused the channel. */
  retrying: boolean;
  reason: string;
}

export interface RealtimeOptions {
  /** Parameters of the channel. For staff channels, `org` defaults to the current organisation. */
  params?: ChannelParams;
  /** Called with each message and the name of its event. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- each channel has messages of its own
  onMessage?: (message: any, eventName: string) => void;
  /** Called whenever the channel is connected, for the first time or again. */
  onConnect?: () => void;
  /** Called when messages may have been missed: after a lost connection, or if the first one took long. */
  onReconnect?: () => void;
  onJoin?: (member: ChannelMember) => void;
  onLeave?: (member: ChannelMember) => void;
  /** Called when the connection is lost, or the channel refused. */
  onFailure?: (failure: ChannelFailure) => void;
  /** Called at each loss; false ends the subscription. */
  mayReconnect?: () => boolean;
}

interface Channel {
  name: ChannelName;
  listeners: Set<RealtimeOptions>;
  subscription?: Subscription;
  live: boolean;
  lost: boolean;
  askedAt: number;
}

/** Whether the page's single connection to the hub is up. */
export const isConnected = ref(false);
export const connectionError = shallowRef<string>();

const INVALID_TOKEN = 3500;
const RETRY_MS = 5000;
/** If connecting takes longer than this, the screen may have missed changes since it loaded its data. */
const LATE_MS = 500;
const channels = new Map<ChannelAddress, Channel>();
let loading: Promise<Centrifuge> | undefined;
let client: Centrifuge | undefined;

/** Subscribes to a channel; the returned function unsubscribes. */
export function subscribeRealtime(name: ChannelName, options: RealtimeOptions): () => void {
  const own: ChannelParams = channelRule(name).public ? {} : { org: useAppStore().currentOrg.id };
  const address = channelAddress(name, { ...own, ...options.params });
  // Copy the options, so that one object can serve several subscriptions.
  const listener = { ...options };
  let channel = channels.get(address);
  if (channel) {
    if (channel.live) queueMicrotask(() => tell(channel!, listener, (to) => to.onConnect?.()));
  } else {
    channel = { name, listeners: new Set(), live: false, lost: false, askedAt: performance.now() };
    channels.set(address, channel);
    void open(address, channel);
  }
  channel.listeners.add(listener);
  return () => release(address, channel, listener);
}

function release(address: ChannelAddress, channel: Channel, listener: RealtimeOptions) {
  if (!channel.listeners.delete(listener) || channel.listeners.size > 0) return;
  channels.delete(address);
  // Disconnect a moment later: a screen that changes its parameters leaves one channel and joins the next at once.
  setTimeout(() => channels.size === 0 && client?.disconnect());
  channel.subscription?.removeAllListeners();
  client?.removeSubscription(channel.subscription ?? null);
}

/** Calls one listener, unless it was removed. An error in it must not affect the others. */
function tell(channel: Channel, listener: RealtimeOptions, call: (listener: RealtimeOptions) => void) {
  if (!channel.listeners.has(listener)) return;
  try {
    call(listener);
  } catch (error) {
    console.error(`Erro ao tratar evento do canal "${channel.name}":`, error);
  }
}

async function open(address: ChannelAddress, channel: Channel) {
  try {
    client = await (loading ??= loadClient());
  } catch (error) {
    loading = undefined;
    connectionError.value = String(error);
    setTimeout(() => channels.get(address) === channel && open(address, channel), RETRY_MS);
    return;
  }
  if (channels.get(address) !== channel) return;

  const all = (call: (listener: RealtimeOptions) => void) => {
    for (const listener of [...channel.listeners]) tell(channel, listener, call);
  };
  const subscription = client.newSubscription(address, { joinLeave: Boolean(channelRule(channel.name).presence) });
  channel.subscription = subscription;
  subscription
    .on("publication", ({ data }) => all((to) => to.onMessage?.(data.data, data.event)))
    .on("join", ({ info }) => all((to) => to.onJoin?.({ user: info.user, client: info.client })))
    .on("leave", ({ info }) => all((to) => to.onLeave?.({ user: info.user, client: info.client })))
    .on("subscribed", () => {
      const isLate = performance.now() - channel.askedAt > LATE_MS;
      const again = channel.lost || isLate;
      channel.live = true;
      channel.lost = false;
      channel.askedAt = Infinity;
      all((to) => to.onConnect?.());
      if (again) all((to) => to.onReconnect?.());
    })
    .on("subscribing", ({ reason }) => {
      if (!channel.live) return;
      channel.live = false;
      channel.lost = true;
      all((to) => to.onFailure?.({ retrying: true, reason }));
      for (const listener of [...channel.listeners]) {
        tell(channel, listener, (to) => to.mayReconnect?.() === false && release(address, channel, listener));
      }
    })
    .on("unsubscribed", ({ reason }) => {
      channel.lost ||= channel.live;
      channel.live = false;
      all((to) => to.onFailure?.({ retrying: false, reason }));
    });
  subscription.subscribe();
  client.connect();
}

function hubAddress(): string {
  if (settings.realtimeUrl) return settings.realtimeUrl;
  const url = new URL("/realtime", settings.serverUrl || location.origin);
  url.protocol = url.protocol.replace("http", "ws");
  return url.href;
}

/** Loads the hub's client library with the first subscription. */
async function loadClient(): Promise<Centrifuge> {
  const { Centrifuge } = await import("centrifuge");
  const store = useAppStore();
  const hub = new Centrifuge(hubAddress(), { token: store.infoLogin.token });

  const enter = (token: string) => {
    hub.disconnect();
    hub.setToken(token);
    // Subscribe again: channels refused to the last session may be open to this one.
    for (const { subscription } of channels.values()) subscription?.subscribe();
    if (channels.size > 0) hub.connect();
  };
  hub
    .on("connected", () => {
      isConnected.value = true;
      connectionError.value = undefined;
    })
    .on("connecting", () => (isConnected.value = false))
    .on("error", ({ error }) => (connectionError.value = error.message))
    .on("disconnected", ({ code, reason }) => {
      isConnected.value = false;
      if (code) connectionError.value = reason;
      // Stay connected for public channels: a buyer may follow a payment in the same tab.
      const open = [...channels.values()].some(({ name }) => channelRule(name).public);
      if (code === INVALID_TOKEN && open) queueMicrotask(() => enter(""));
    });
  watch(() => store.infoLogin.token, enter);
  return hub;
}
