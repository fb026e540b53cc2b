/** Shows updates of the application while there is one to decide about. So far there never is. */
export function AppUpdateDialog() {
  return null;
}
