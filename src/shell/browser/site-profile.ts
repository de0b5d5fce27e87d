// The settings of a browser that shows another site: the site may ask for nothing, and the browser offers to remember
// nothing.

/** What a site could otherwise ask a person for, by the browser's own names. */
const ASKED_FOR = [
  'ar',
  'bluetooth_guard',
  'bluetooth_scanning',
  'captured_surface_control',
  'clipboard',
  'durable_storage',
  'file_system_write_guard',
  'geolocation',
  'hid_guard',
  'idle_detection',
  'local_fonts',
  'local_network',
  'local_network_access',
  'loopback_network',
  'media_stream_camera',
  'media_stream_mic',
  'midi_sysex',
  'notifications',
  'payment_handler',
  'protected_media_identifier',
  'sensors',
  'serial_guard',
  'usb_guard',
  'vr',
  'window_placement',
];
const BLOCKED = 2;

export const SITE_PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  hardware: { screen_capture_enabled: false },
  profile: {
    default_content_setting_values: Object.fromEntries(ASKED_FOR.map((name) => [name, BLOCKED])),
    password_manager_enabled: false,
  },
};
