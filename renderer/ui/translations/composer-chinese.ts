/** Texts of the conversation that the general table lacks. */
export const composerChinese = {
  Mentions: '提及',
  'user: ': '您：',
  'assistant: ': 'Agent：',
  current: '当前',
  'Show the whole conversation': '显示完整对话',
  Conversation: '对话',
  'Images over 20 MB cannot be attached: {names}': '图片超过 20 MB，无法附加：{names}',
  'These files are not saved on this computer yet, so they cannot be attached: {names}':
    '以下文件尚未保存到本机，无法附加：{names}',
  'These images are damaged or too large to be opened: {names}': '以下图片已损坏或尺寸过大，无法打开：{names}',
  'Prompt template': '提示词模板',
  'Skill command': '技能命令',
  'Extension command': '扩展命令',

  'Pick a model.': '请选择模型。',
  'Open Settings to enable a model or log in to a provider.': '请打开设置，启用模型或登录服务商。',
  'The model of this conversation is no longer available. Choose another one, then set the default in Settings > Models.':
    '此对话所选的模型已不可用。请另选模型，再到“设置 > 模型”更新默认模型。',
  'Your default model ({model}) is no longer available. Open Settings > Models to update it.':
    '已保存的默认模型（{model}）已不可用。请到“设置 > 模型”更新。',
  'Your default model ({model}) is no longer available. Choose another one for this conversation, then set the default in Settings > Models.':
    '已保存的默认模型（{model}）已不可用。请先为此对话选择模型，再到“设置 > 模型”更新默认模型。',
  'Extra high reasoning depth for complex problems': '推理很深入，适合复杂问题',
  'Maximum reasoning depth for supported models': '推理最深入，仅部分模型支持',

  'OAuth connected': '已通过 OAuth 登录',
  'Saved API key': '已保存 API 密钥',
  'Configured via environment': '已通过环境变量配置',
  'Configured externally': '已在外部配置',
  'OAuth available': '可通过 OAuth 登录',
  'Needs API key': '需要 API 密钥',
  Available: '可用',

  // The skills that come with the application.
  'Case Timeline': '案卷时间线',
  'Evidence List': '证据清单',
  'Dispute Focus': '争议焦点分析',
  'Contract Review': '合同审查',
  'Civil Complaint': '民事起诉状',
  'Civil Defence': '民事答辩状',
  'Legal Opinion': '法律意见书',
  'Limitation Check': '时效与期限核查',
  'Cross Examination': '质证与发问',
  'Client Letter': '客户函件与律师函',

  '/tree does not take arguments.': '/tree 后面不能再带内容。',
  '/tree works in a conversation that has begun.': '/tree 只能在已有的会话中使用。',

  'Sign in with your browser to start a conversation.': '请通过浏览器登录',
  '/name New thread title': '/name 新的对话名称',
  'Editing {file}': '正在编辑 {file}',
  'Could not edit {file}': '未能编辑 {file}',
  'Once that is solved, send the message again.': '解决后请重新发送。',
  'Send the message again, or choose another model.': '请重新发送，或改用其他模型。',
  'Open provider settings': '打开服务商设置',
  'These messages wait until you send them.': '这些消息正在等待，点“发送”后才会发出。',
  Send: '发送',
} satisfies Readonly<Record<string, string>>;
