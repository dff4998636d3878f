/** The server's time, for short periods: the clock of the PC may be wrong. */
import { httpClient } from "./http";

let ahead = 0;

httpClient.interceptors.response.use((response) => {
  const time = Date.parse(String(response.headers?.date ?? ""));
  // The header has whole seconds only, so ignore small differences.
  if (time && Math.abs(time - Date.now() - ahead) > 1500) ahead = time - Date.now();
  return response;
});

export const serverNow = (): number => Date.now() + ahead;
