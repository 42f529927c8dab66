/**
 * The map service that shows where a location message points. The app fills it in from its settings;
 * while an address is missing, locations come without that link or picture.
 */
export const mapService = {
  /** Ends with "type=marker&isopeninfowin=1&markertype=1&". */
  markerAddress: "",
  /** Ends with "/ws/staticmap/v2/?". */
  pictureAddress: "",
  /** Six groups of five letters or digits, joined by hyphens. */
  key: "",
};
