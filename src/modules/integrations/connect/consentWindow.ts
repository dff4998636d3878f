import { OAUTH_CHANNEL } from "@/core/session/oauthChannel";

interface Outcome {
  code: string;
  state: string;
  error: string;
}

export class ConsentRefused extends Error {}

/**
 * The provider's page in a window of its own. It opens on the click itself, since browsers refuse it later, and is led on
 * once the address is known. Whether it is closed says nothing: some providers cut the tie to whoever opened them.
 */
export class ConsentWindow {
  private readonly popup = window.open("about:blank", "_blank", "width=620,height=760");
  private readonly channel = new BroadcastChannel(OAUTH_CHANNEL);
  private stop: (reason: Error) => void = () => {};

  get isOpen(): boolean {
    return this.popup !== null;
  }

  /** Where the browser refused the window, the user opens the address by himself. */
  async ask(url: string, state: string): Promise<Outcome> {
    if (this.popup) this.popup.location.href = new URL(url, location.origin).href;
    try {
      return await new Promise<Outcome>((resolve, reject) => {
        this.stop = reject;
        this.channel.onmessage = ({ data }: MessageEvent<Outcome>) => {
          if (data?.state !== state) return;
          if (data.error)
            reject(
              new ConsentRefused(
                data.error === "access_denied" ? "A autorização foi recusada na página do provedor." : data.error,
              ),
            );
          else resolve(data);
        };
      });
    } finally {
      this.channel.close();
    }
  }

  cancel(): void {
    this.stop(new ConsentRefused(""));
    this.channel.close();
    this.popup?.close();
  }
}
