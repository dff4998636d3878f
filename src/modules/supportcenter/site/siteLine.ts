import { Centrifuge } from "centrifuge";
import { channelAddress } from "@/core/realtime/channels";

export type CallEvent = "call_ring" | "call_accepted" | "call_ended" | "call_signal" | "call_taken";

interface LineHooks {
  /** The line is there, for the first time or again: much may have been said meanwhile. */
  ready: () => void;
  news: () => void;
  invited: (text: string) => void;
  /** Empty once nobody writes any more. */
  typing: (name: string) => void;
  call: (event: CallEvent, data: Record<string, string>) => void;
}

/** What the team does comes to the visitor's page at once. */
export function makeSiteLine({ ready, news, invited, typing, call }: LineHooks) {
  let typingEnd: ReturnType<typeof setTimeout>;
  let hub: Centrifuge | undefined;

  return function listen(org: string, visitor: string): void {
    hub?.disconnect();
    hub = new Centrifuge(`${location.origin.replace(/^http/, "ws")}/realtime`);
    const line = hub.newSubscription(channelAddress("supportcenter-visitor", { org, visitor }));
    line.on("publication", ({ data: { event, data } }) => {
      if (event === "news") news();
      else if (event === "invite") invited(String(data.text));
      else if (event === "typing") {
        typing(data.name || "A equipe");
        clearTimeout(typingEnd);
        typingEnd = setTimeout(() => typing(""), 6000);
      } else call(event as CallEvent, data);
    });
    line.on("subscribed", ready);
    line.subscribe();
    hub.connect();
  };
}
