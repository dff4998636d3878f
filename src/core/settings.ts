/**
 * Where this installation finds its server and the outside services. The page reads them at start-up from
 * itself or from `/settings.json`, so that one build serves every installation; the defaults fit the embedded gateway.
 */
export interface Settings {
  /** Server address without a trailing slash; empty: the address that served the page. */
  serverUrl: string;
  /** WebSocket address of the realtime hub; empty: `/realtime` on the server. */
  realtimeUrl: string;
  /** Local connector on the user's machine. */
  connectorUrl: string;
  /** Public company lookup; "{cnpj}" takes the number. */
  cnpjLookupUrl: string;
  /** Postal codes; "{cep}" takes the number. */
  cepLookupUrl: string;
  /** Lookup of economic activities (CNAE); "{cnae}" takes the code. */
  cnaeLookupUrl: string;
  /** Services that convert a payer's card into a token in his browser. */
  mercadoPagoUrl: string;
  pagarmeUrl: string;
  /** The product's own site, without a trailing slash. */
  siteUrl: string;
  /** User manual and import model files. */
  documentationUrl: string;
  /** Video tutorials, such as a YouTube channel. */
  videosUrl: string;
  /**
   * Page in which the chat of the company's reseller runs. It must stand on another origin than the client, where the
   * foreign script reaches neither session nor data; empty: no chat.
   */
  supportChatUrl: string;
  /**
   * Page in which documents print that bring scripts along. It must stand on an origin of its own and allow inline scripts;
   * empty: they print from the client's own page, if that allows it.
   */
  printPageUrl: string;
  /** Site key of the human-verification widget; empty: no widget. */
  captchaSiteKey: string;
  /** Script of the human-verification widget. */
  captchaScriptUrl: string;
  /** Page that shows the mails of a server that sends none; empty: mails are sent. */
  outboxUrl: string;
  /** Page with simulated customer telephones, if the gateway has them. */
  customersUrl: string;
  /** Page with a simulated outside telephone, if the gateway has one. */
  telephoneUrl: string;
  /** A site on which the company's chat can be tried. */
  sampleSiteUrl: string;
  /** Page with the simulated pumps of a fuel station; empty: they are real. */
  forecourtUrl: string;
  /** Address of Meta's API with the pages and pixels of an account. A real one must be in the page's security policy too. */
  metaGraphUrl: string;
  /** Where the car rental provider's regional addresses stand. */
  rentalApiUrl: string;
  /** Opens an address in the phone's own map; "{address}" takes it. */
  mapUrl: string;
  /** Page for editing simulated DNS records on a test server; empty: real ones are read. */
  dnsUrl: string;
  /**
   * The company to whose own domain the page belongs. Missing: a common address, or a server that writes `__ORG_DOMAIN_RESOLUTION__` into the
   * page.
   */
  domain?: Window["__ORG_DOMAIN_RESOLUTION__"];
}

export const settings: Settings = {
  serverUrl: "",
  realtimeUrl: "",
  connectorUrl: "http://localhost:5000",
  cnpjLookupUrl: "/api/public/cnpj/{cnpj}",
  cepLookupUrl: "/api/public/cep/{cep}",
  cnaeLookupUrl: "/api/v2/cnae/subclasses/{cnae}",
  mercadoPagoUrl: "https://api.mercadopago.com",
  pagarmeUrl: "https://api.pagar.me",
  siteUrl: "",
  documentationUrl: "",
  videosUrl: "",
  supportChatUrl: "",
  printPageUrl: "",
  captchaSiteKey: "",
  captchaScriptUrl: "https://challenges.cloudflare.com/turnstile/v0/api.js?render=explicit",
  outboxUrl: "",
  customersUrl: "",
  telephoneUrl: "",
  sampleSiteUrl: "",
  forecourtUrl: "",
  mapUrl: "geo:0,0?q={address}",
  rentalApiUrl: "https://api.hqrental.example",
  metaGraphUrl: "https://graph.facebook.com/v22.0",
  dnsUrl: "",
};

/** Takes the installation's own values, from the page itself where its server writes them there; without any, the defaults hold. */
export async function loadSettings(): Promise<void> {
  try {
    const written = document.getElementById("settings")?.textContent;
    if (written) Object.assign(settings, JSON.parse(written));
    else {
      const answer = await fetch("/settings.json", { cache: "no-cache" });
      if (answer.ok) Object.assign(settings, await answer.json());
    }
    window.__ORG_DOMAIN_RESOLUTION__ ??= settings.domain;
  } catch (error) {
    console.warn("Configuração da instalação não lida:", error);
  }
}
