/** The legal skills and the Chinese providers in English: their own texts are Chinese, as the law and the services are. */
export const chineseNamesEnglish = {
  案卷时间线: 'Timeline of the case',
  '通读案卷并整理时间线。用于新接案件、材料较多或事实经过不清时，把散在各份材料里的事实按时间排好，每一条注明出处，并列出互相矛盾和缺失之处。':
    'Reads the file and puts its facts in order of time, each with its source, with contradictions and gaps. Chinese law.',
  证据清单: 'List of evidence',
  '中国大陆法。编制证据清单和证明目的。用于起诉、应诉、仲裁举证或补充证据前，把案卷材料按待证事实编组，逐份写明内容、证明什么、证据形式和有无原件。':
    'Groups the documents by what they are to prove, with content, form and whether there is an original. Chinese law.',
  争议焦点分析: 'Points in dispute',
  '中国大陆法。归纳争议焦点并比较双方的攻防。用于庭前准备、撰写代理意见或判断调解空间，把争议拆成事实问题和法律问题，评估各自的胜算和最薄弱的环节。':
    'Splits the dispute into questions of fact and of law and weighs both sides. Chinese law.',
  合同审查: 'Contract review',
  '中国大陆法。逐条审查合同，指出风险并给出可直接替换的条文。用于签约前审查、谈判修改或评估已签合同，须先明确委托人是合同的哪一方。':
    'Goes through a contract clause by clause, names risks and gives wording to replace them. Chinese law.',
  民事起诉状: 'Statement of claim',
  '中国大陆法。起草民事起诉状或仲裁申请书。用于材料基本齐备、准备立案时，依据案卷写出诉讼请求、事实与理由，并核对金额、管辖和时效。':
    'Drafts a civil claim or an application for arbitration, and checks its amounts, the venue and the limitation period. Chinese law.',
  民事答辩状: 'Statement of defence',
  '中国大陆法。起草民事答辩状。用于收到起诉状或仲裁申请书后，逐项回应对方的请求和事实，提出抗辩，并检查答辩、管辖异议、时效抗辩和举证的期限。':
    'Answers a claim point by point, raises defences and checks the time limits, also that of the claim itself. Chinese law.',
  法律意见书: 'Legal opinion',
  '中国大陆法。撰写法律意见书或法律分析备忘录。用于回答委托人的具体法律问题，区分事实、假设、法律依据和结论，并说明结论的把握程度。':
    'Answers a client’s question: facts, assumptions, law, conclusion and how certain it is. Chinese law.',
  时效与期限核查: 'Time limits',
  '中国大陆法。核查诉讼时效、保证期间、上诉、举证、保全、执行等期限，算出截止日并提示最紧迫的事项。用于接案时、收到法律文书后和每次阶段转换时。':
    'Works out limitation periods, guarantee periods and deadlines, the most urgent first. Chinese law.',
  质证与发问: 'Examining evidence and witnesses',
  '中国大陆法。准备质证意见和庭审发问提纲。用于开庭或证据交换前，逐份审查对方证据的真实性、合法性、关联性和证明力，并设计对当事人、证人、鉴定人的发问。':
    'Prepares objections to the other side’s evidence and questions for parties, witnesses and experts. Chinese law.',
  客户函件与律师函: 'Letters',
  '起草给委托人的函件，或以律师名义发给对方的律师函。用于汇报进展、说明风险、请委托人作决定，或催告、通知、答复对方。':
    'Drafts letters to clients, and lawyer’s letters and answers to the other side.',
  中国大陆: 'Mainland China',

  '阿里云百炼 (Qwen)': 'Alibaba Cloud (Qwen)',
  '智谱 GLM': 'Zhipu GLM',
  '火山方舟 (Doubao)': 'Volcengine (Doubao)',
  百度千帆: 'Baidu Qianfan',
  硅基流动: 'SiliconFlow',
  '腾讯云 TokenHub': 'Tencent Cloud TokenHub',
} satisfies Readonly<Record<string, string>>;
