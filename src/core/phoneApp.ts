/** Functions that the phone app adds to the page; a browser has none of them. */
export type Permission = "prompt" | "prompt-with-rationale" | "granted" | "denied";

interface Listener {
  remove(): Promise<void>;
}

export interface PushPlugin {
  checkPermissions(): Promise<{ receive: Permission }>;
  requestPermissions(): Promise<{ receive: Permission }>;
  register(): Promise<void>;
  addListener(event: "registration", handler: (token: { value: string }) => void): Promise<Listener>;
  addListener(event: "registrationError", handler: (error: { error: string }) => void): Promise<Listener>;
  addListener(
    event: "pushNotificationActionPerformed",
    handler: (click: { actionId: string; notification: { data?: Record<string, unknown> } }) => void,
  ): Promise<Listener>;
}

interface PhoneApp {
  isNativePlatform(): boolean;
  getPlatform(): string;
  Plugins?: Record<string, unknown>;
}

/**
 * Looks the global up at each call instead of once at import, so it is also found when it is set
 * later. In a browser it is undefined, which the helpers below turn into false, "app" or
 * undefined.
 */
const app = () => (globalThis as { Capacitor?: PhoneApp }).Capacitor;

export const isPhoneApp = (): boolean => app()?.isNativePlatform() ?? false;
/**
 * Uses `||` and not `??`, so that an empty platform name becomes "app" too.
 */
export const phonePlatform = (): string => app()?.getPlatform() || "app";
/**
 * The type argument is a cast that nothing checks at run time. The result is undefined without the
 * phone app or the plugin, so callers must test it first.
 */
export const phonePlugin = <Plugin>(name: string) => app()?.Plugins?.[name] as Plugin | undefined;
export const pushPlugin = () => phonePlugin<PushPlugin>("PushNotifications");
