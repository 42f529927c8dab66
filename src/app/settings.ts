/** What a deployment may change. Everybody who opens the page can read it: no secrets here. */
export const settings = {
  /** Empty for an account service that also serves the page. */
  accountServiceUrl: "",
  accountRequestTimeoutMs: 15_000,
  /** Asked to delete accounts of the demonstration service; empty when there is none. */
  demoAccountServiceUrl: "",
  sessionStorageKey: "zorvik_session",

  /** The account service's user signatures are made for this number. */
  messagingAppId: 1_600_000_001,

  appName: "Zorvik",
  notificationIcon: "./notification-icon.png",
  /** Behind the home screen of the desktop layout. */
  homeBackgroundUrl: "./home-background.svg",
  /** Opens from the header's logo. */
  websiteUrl: "./",
  /** The pages of the about box. Each gets the language in use as its fragment, such as "#zh-TW". */
  links: {
    privacy: "./pages/privacy.html",
    agreement: "./pages/agreement.html",
    contact: "./pages/contact.html",
  },
  legalNotice: "© Zorvik",

  /** Shows where a location message points. While an address is missing, locations come without that. */
  mapService: {
    /** Ends with "type=marker&isopeninfowin=1&markertype=1&". */
    markerAddress: "",
    /** Ends with "/ws/staticmap/v2/?". */
    pictureAddress: "",
    /** Six groups of five letters or digits, joined by hyphens. Everybody can read it. */
    key: "",
  },

  /** What the messaging service names as the cover of a video that has none; ours names nothing. */
  placeholderCoverAddress: "",

  /** Gets reports of how calls are used, such as "https://reports.example". Empty: nobody does. */
  callReportAddress: "",

  /** What the native shell shows. */
  remoteWebUrl: "http://localhost:8787/?h5=1&app=1",
} as const;
