/** Shows a text on the screen during a step: `during(service, "Aguarde, enviando…", () => service.envia())`. */
export async function during<T>(
  service: { loadingMessage: string },
  text: string,
  step: () => T | Promise<T>,
): Promise<T> {
  service.loadingMessage = text;
  try {
    return await step();
  } finally {
    service.loadingMessage = "";
  }
}
