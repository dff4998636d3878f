import { settings } from "@/app/settings";

/** Full address of a path on the server ("/api/…" included). */
export const serverUrl = (path: string): string => `${settings.serverUrl}${path}`;

export const apiUrl = (path: string): string => serverUrl(`/api${path}`);
