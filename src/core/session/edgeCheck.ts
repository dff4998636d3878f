import type { AxiosError, AxiosResponse } from "axios";
import { httpClient, onCallFailure } from "@/core/services/http";

let running: Promise<void> | undefined;

/** Repeats a call that the edge protection held back, after the visitor has passed its check. */
async function passAndRepeat({ config, response }: AxiosError): Promise<AxiosResponse | void> {
  if (response?.headers["cf-mitigated"] !== "challenge" || !config || config.headers.has("X-Checked")) return;
  try {
    // Single flight: several calls that were held back share one check.
    running ??= import("@/core/session/turnstile").then(({ loadTurnstile, TurnstileChallenge }) =>
      loadTurnstile().then(TurnstileChallenge),
    );
    await running;
  } catch (error) {
    console.warn("Verificação de segurança não concluída:", error);
    return;
  } finally {
    running = undefined;
  }
  config.headers.set("X-Checked", "1");
  return httpClient.request(config);
}

export const followEdgeChecks = () => onCallFailure(passAndRepeat);
