/** Whether this device takes notices, and how it begins to. */
export { getPushDeviceState, usePushNotifications } from "../usePushNotifications";
