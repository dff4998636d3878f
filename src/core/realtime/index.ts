export type { ChannelName, ChannelParams } from "./channels";
export { connectionError, isConnected, subscribeRealtime } from "./hub";
export type { ChannelFailure, ChannelMember, RealtimeOptions } from "./hub";
export { useRealtimeChannel } from "./useRealtimeChannel";
