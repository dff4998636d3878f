/** What time it is at the server: a PC whose clock is wrong must not end early what lasts half a minute. */
import { httpClient } from "./http";

let ahead = 0;

httpClient.interceptors.response.use((response) => {
  const time = Date.parse(String(response.headers?.date ?? ""));
  // The header tells whole seconds.
  if (time && Math.abs(time - Date.now() - ahead) > 1500) ahead = time - Date.now();
  return response;
});

export const serverNow = (): number => Date.now() + ahead;
