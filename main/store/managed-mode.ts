/** True while the firm's managed service chooses the models. The environment is the one place that says so. */
export function isManagedMode(): boolean {
  return Boolean(process.env['CORVELANE_SERVICE_URL']);
}

export function managedModelsError(): Error {
  return new Error('模型由管理后台统一配置。');
}
