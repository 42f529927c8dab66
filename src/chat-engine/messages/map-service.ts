/** The map service that shows where a location message points. The app fills it in from its settings. */
export const mapService = { markerAddress: "", pictureAddress: "", key: "" };
